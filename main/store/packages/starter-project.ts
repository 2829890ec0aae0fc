import type { StarterProjectResult } from '#bridge/local-store/packages'
import { createUniqueNumberedEntityName } from '#schema/copy-names'
import { isRecord, type JsonRecord, readRecord, toList, toTexts } from '#schema/record-reading'
import type { LocalProject } from '#schema/records/project'
import type { StoreCore } from '../store-core'
import type { StoreSettings } from '../store-settings'
import type { Packages } from './packages'

export const STARTER_PROJECT_INITIALIZED_KEY = 'onboarding.starter-project-initialized.v1'
export const STARTER_PROJECT_ID_KEY = 'onboarding.starter-project-id.v1'
/** The English package already says whose copy it is going to be. */
const COPY_MARK = /( – your)? copy( \d+)?$/
const OTHER_PROJECT_IDS_KEY = 'onboarding.other-project-ids.v1'

/** The sample project that every store receives once, and that the user can ask for again. */
export class StarterProject {
  readonly #core: StoreCore
  readonly #settings: StoreSettings
  readonly #packages: Packages
  /** Projects whose nodes were found not to be the starter's. No edit makes them so, and the search takes a second for a large canvas. */
  #others: Set<string> | undefined
  #creation: Promise<StarterProjectResult> | null = null

  constructor(core: StoreCore, settings: StoreSettings, packages: Packages) {
    this.#core = core
    this.#settings = settings
    this.#packages = packages
  }

  /** For the first start on a machine. The project doesn't open by itself, and doesn't come back once it has been deleted. */
  async initializeStarterProject(packagePath: string): Promise<void> {
    const { settings } = this.#core.repositories
    if (settings.getBoolean(STARTER_PROJECT_INITIALIZED_KEY)) return
    if (!this.#core.repositories.projects.hasAny()) {
      await this.createStarterProject(packagePath)
      this.#settings.setActiveProjectId(null)
    }
    this.#core.write(() => settings.setJson(STARTER_PROJECT_INITIALIZED_KEY, true), 'none')
  }

  /** The starter project becomes the active one, and is created when there is none. */
  createStarterProject(packagePath: string): Promise<StarterProjectResult> {
    this.#creation ??= this.#findOrCreate(packagePath).finally(() => {
      this.#creation = null
    })
    return this.#creation
  }

  getStarterProjectId(): string | null {
    return this.findStarterProject()?.id ?? null
  }

  /** Also one whose id isn't known here, because it came with a workspace folder or from the cloud. */
  findStarterProject(): LocalProject | null {
    const { projects, settings } = this.#core.repositories
    const known = projects.get(settings.getString(STARTER_PROJECT_ID_KEY) ?? '')
    if (known) return known
    const others = (this.#others ??= new Set(toTexts(settings.getJson(OTHER_PROJECT_IDS_KEY))))
    const seen = others.size
    const [found] = projects
      .list()
      .filter(({ id }) => this.#isStarterProject(id, others))
      .sort((one, other) => (one.createdAt + one.id < other.createdAt + other.id ? -1 : 1))
    if (found) this.#remember(found.id)
    if (others.size > seen) this.#rememberOthers(others)
    return found ?? null
  }

  /** The one that this machine has made for itself, as long as nobody has opened or changed it. */
  findUntouchedStarter(): LocalProject | null {
    const { projects, worlds, settings } = this.#core.repositories
    const project = projects.get(settings.getString(STARTER_PROJECT_ID_KEY) ?? '')
    if (!project || project.updatedAt !== project.createdAt || this.#settings.getActiveProjectId() === project.id) return null
    const world = project.activeWorldId ? worlds.getWorldRecord(project.activeWorldId) : null
    return world && world.updatedAt > project.createdAt ? null : project
  }

  #isStarterProject(projectId: string, others: Set<string>): boolean {
    if (others.has(projectId)) return false
    const { canvasDocuments } = this.#core.repositories
    const mayBe = canvasDocuments.holdsText(projectId, 'starterRole')
    if (mayBe && isStarterProjectDocument(canvasDocuments.get(projectId))) return true
    // The nodes of a project may arrive after its row.
    if (canvasDocuments.hasNodes(projectId)) others.add(projectId)
    return false
  }

  async #findOrCreate(packagePath: string): Promise<StarterProjectResult> {
    const existing = this.findStarterProject()
    if (existing) return this.#reuse(existing)
    const created = await this.#packages.importProjectPackage(packagePath, { projectMode: 'duplicate', worldMode: 'duplicate' })
    this.#remember(created.projectId)
    return { ...created, projectName: this.#namePlainly(created) }
  }

  /** Project and world are copies of nothing that the user has. */
  #namePlainly({ projectId, projectName, importedWorldId }: StarterProjectResult): string {
    const { projects, worlds } = this.#core.repositories
    const plainName = (name: string, items: Parameters<typeof createUniqueNumberedEntityName>[1], id: string) =>
      createUniqueNumberedEntityName(name.replace(COPY_MARK, ''), items, id)
    return this.#core.write(() => {
      const world = importedWorldId ? worlds.getWorldRecord(importedWorldId) : null
      const named = world && worlds.updateWorld(world.id, { name: plainName(world.name, worlds.listWorlds(), world.id) })
      const project = projects.rename(projectId, plainName(projectName, projects.list(), projectId))
      // Only the user's own edits count as such.
      const createdAt = named?.updatedAt ?? project.createdAt
      projects.upsert({ ...project, createdAt, updatedAt: createdAt })
      return project.name
    })
  }

  #reuse({ id, name, activeWorldId }: LocalProject): StarterProjectResult {
    this.#settings.setActiveProjectId(id)
    return {
      projectId: id,
      projectName: name,
      reusedExisting: true,
      importedBlobCount: 0,
      missingBlobHashes: [],
      embeddedWorldId: activeWorldId,
      importedWorldId: activeWorldId,
      projectImportMode: 'replace',
      worldImportMode: null,
      sourceProjectId: id,
    }
  }

  #remember(projectId: string): void {
    this.#core.write(() => this.#core.repositories.settings.setJson(STARTER_PROJECT_ID_KEY, projectId), 'none')
  }

  /** Spares the next start the search. Projects are listed on a full drive, too. */
  #rememberOthers(others: ReadonlySet<string>): void {
    try {
      this.#core.write(() => this.#core.repositories.settings.setJson(OTHER_PROJECT_IDS_KEY, [...others]), 'none')
    } catch (error) {
      console.warn('[starter-project] The projects that were searched could not be noted.', error)
    }
  }
}

/** The starter guide leads from the node with a finished example to the one that the user practises on. */
export function isStarterProjectDocument(document: JsonRecord | null): boolean {
  return toList(document?.windows).some((node) => {
    const role = isRecord(node) && readRecord(node, 'data')?.starterRole
    return role === 'sample' || role === 'practice'
  })
}

import type { StarterProjectResult } from '#bridge/local-store/packages'
import { isRecord, type JsonRecord, readRecord, toList } from '#schema/record-reading'
import type { LocalProject } from '#schema/records/project'
import type { StoreCore } from '../store-core'
import type { StoreSettings } from '../store-settings'
import type { Packages } from './packages'

export const STARTER_PROJECT_INITIALIZED_KEY = 'onboarding.starter-project-initialized.v1'
export const STARTER_PROJECT_ID_KEY = 'onboarding.starter-project-id.v1'

/** The sample project that every store receives once, and that the user can ask for again. */
export class StarterProject {
  readonly #core: StoreCore
  readonly #settings: StoreSettings
  readonly #packages: Packages
  /** The version of each canvas that was found not to be the starter's. */
  readonly #otherCanvases = new Map<string, string>()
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
    const [found] = projects
      .list()
      .filter(({ id }) => this.#isStarterProject(id))
      .sort((one, other) => (one.createdAt + one.id < other.createdAt + other.id ? -1 : 1))
    if (found) this.#remember(found.id)
    return found ?? null
  }

  /** Reads each version of a canvas once, since the interface asks whenever it lists the projects. */
  #isStarterProject(projectId: string): boolean {
    const { canvasDocuments } = this.#core.repositories
    const version = JSON.stringify(canvasDocuments.getVersion(projectId))
    if (this.#otherCanvases.get(projectId) === version) return false
    const mayBe = canvasDocuments.holdsText(projectId, 'starterRole')
    if (mayBe && isStarterProjectDocument(canvasDocuments.get(projectId))) return true
    this.#otherCanvases.set(projectId, version)
    return false
  }

  async #findOrCreate(packagePath: string): Promise<StarterProjectResult> {
    const existing = this.findStarterProject()
    if (existing) return this.#reuse(existing)
    const created = await this.#packages.importProjectPackage(packagePath, { projectMode: 'duplicate', worldMode: 'duplicate' })
    this.#remember(created.projectId)
    return created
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
}

/** The starter guide leads from the node with a finished example to the one that the user practises on. */
export function isStarterProjectDocument(document: JsonRecord | null): boolean {
  return toList(document?.windows).some((node) => {
    const role = isRecord(node) && readRecord(node, 'data')?.starterRole
    return role === 'sample' || role === 'practice'
  })
}

/*
 * Puts a plan of recovered records into the store, where a second attempt or an already stored
 * entity adds nothing. Worlds go in before projects, and projects before production rows and media
 * versions, because the later steps look up what the earlier ones stored. Entities, drafts and
 * history rows pass a claim kept in the settings, and the blobs they name are registered and bound
 * to the workspace. An entry that is merely not needed is skipped, while one that contradicts its
 * owner or workspace throws and so ends the whole run.
 */
import { createUniqueNumberedEntityName } from '#schema/copy-names'
import { type JsonRecord, readString, toList, toRecord } from '#schema/record-reading'
import { isLocalCanvasMediaVersion, type LocalCanvasMediaVersion } from '#schema/records/canvas-media-version'
import type { LocalProject } from '#schema/records/project'
import type { WorldBundle } from '#schema/records/world'
import { collectBlobHashesFromJsonValue } from '#schema/worlds/reference-rewriting'
import { collectBundleBlobHashes } from '#schema/worlds/world-bundle-contents'
import { settleWorldBundle } from '#schema/worlds/settle-world-bundle'
import { RepairQueries } from '../../db'
import type { BlobReferenceType } from '../blobs/blob-references'
import type { StoreCore } from '../store-core'
import {
  createWorkspaceScopeCache,
  insertWorkspaceScopeCache,
  type Row,
  withoutMissingWorlds,
  type WorkspaceScopeCache,
} from '../folders/workspace-scope-cache'
import { announceWorldChange } from '../worlds/world-writes'

/** What only backups hold, under ids of its own. */
export interface WorkspaceSilentRepairPlan {
  projects: { project: LocalProject; document: JsonRecord | null }[]
  worlds: WorldBundle[]
  mediaVersions: LocalCanvasMediaVersion[]
  productionCaches: { projectId: string; workspaceId: string; cache: WorkspaceScopeCache }[]
  /** Rows of drafts that belong to no project. */
  worldDrafts: Row[]
}

/** Fails unless the world is alive and in that workspace. */
function requireWorldInWorkspace(core: StoreCore, worldId: string, workspaceId: string): void {
  if (core.repositories.worlds.getWorldRecord(worldId)?.workspaceId === workspaceId) return
  throw new Error(`World ${worldId} does not belong to the synced Workspace.`)
}

/** Why the production rows can't be this project's; undefined when they refer to nothing but it and each other. */
export function findProductionFault(
  { shows, episodes, shots, script_shot_links, world_draft_assets }: WorkspaceScopeCache,
  projectId: string,
) {
  const has = (rows: Row[], id: unknown) => rows.some((row) => row.id === id)
  // A null project_id is a fault as well, so drafts without a project can't come in through a
  // production cache.
  if ([...shows, ...episodes, ...world_draft_assets].some((row) => row.project_id !== projectId))
    return 'Production record escaped its repaired project.'
  // An episode may stand without a show, but a shot must name an episode of the same cache.
  if (episodes.some(({ show_id }) => show_id && !has(shows, show_id))) return "Repaired Episode refers to another project's Show."
  if (shots.some(({ episode_id }) => !has(episodes, episode_id))) return "Repaired Shot refers to another project's Episode."
  // A link has to agree with the shot on the episode. If shot s1 lies in episode e1, a link of s1
  // to e2 is a fault even when e2 is in the cache too.
  const episodeOf = new Map(shots.map(({ id, episode_id }) => [id, episode_id]))
  const isLinkedOutside = script_shot_links.some(
    ({ shot_id, episode_id }) => !episodeOf.has(shot_id) || episodeOf.get(shot_id) !== episode_id,
  )
  return isLinkedOutside ? 'Repaired Shot mapping escaped its project.' : undefined
}

/** Runs inside a write. It only adds: nothing that is stored, deleted or known to the cloud is touched. */
export class RepairApplication {
  readonly #core: StoreCore
  readonly #queries: RepairQueries

  constructor(core: StoreCore) {
    this.#core = core
    this.#queries = new RepairQueries(core.db)
  }

  apply(plan: WorkspaceSilentRepairPlan) {
    // The filters do the inserting and keep what was really added. Worlds come first because a
    // project keeps its active world only if that world can be found.
    const worlds = plan.worlds.filter((bundle) => this.#addWorld(bundle))
    const projectIds = plan.projects.filter((entry) => this.#addProject(entry)).map(({ project }) => project.id)
    // Rows for a project that this run didn't insert are dropped, so a project that was already
    // there keeps its production data as it is.
    for (const production of plan.productionCaches) if (projectIds.includes(production.projectId)) this.#addProduction(production)
    for (const draft of plan.worldDrafts) this.#addDraft(draft)
    // Versions may also belong to a project that was stored before this run, so this list isn't
    // limited to the new projects.
    const versions = plan.mediaVersions.filter((version) => this.#addVersion(version))
    // The set queues a project once, however often it occurs: with p1 inserted and versions for
    // p1, p1 and p2, only p1 and p2 are announced.
    for (const projectId of new Set([...projectIds, ...versions.map((version) => version.projectId)])) {
      this.#core.enqueueProjectSync(projectId)
      this.#core.emitChange('projects', { projectId })
    }
    return { insertedProjects: projectIds.length, insertedWorlds: worlds.length, insertedMediaVersions: versions.length }
  }

  #addWorld(bundle: WorldBundle): boolean {
    const { worlds } = this.#core.repositories
    const { id, workspaceId, name } = bundle.world
    // This must come before any write, since it both checks the workspace and takes the claim.
    if (!this.#isFresh('world', id, workspaceId)) return false
    this.#reference(collectBundleBlobHashes(bundle), workspaceId, 'silent_repair_world', id)
    const world = { ...bundle.world, name: createUniqueNumberedEntityName(name, worlds.listWorlds(), id) }
    worlds.replaceWorldBundle(settleWorldBundle({ ...bundle, world }, null), workspaceId)
    announceWorldChange(this.#core, id)
    return true
  }

  #addProject({ project, document }: WorkspaceSilentRepairPlan['projects'][number]): boolean {
    const { projects, worlds, canvasDocuments } = this.#core.repositories
    const { id, workspaceId } = project
    if (!this.#isFresh('project', id, workspaceId)) return false
    // An active world that can't be found is cleared and the project still comes in, but one that
    // is found in another workspace makes the run fail.
    const activeWorldId = project.activeWorldId && worlds.getWorldRecord(project.activeWorldId) ? project.activeWorldId : null
    if (activeWorldId) requireWorldInWorkspace(this.#core, activeWorldId, workspaceId)
    projects.upsert({ ...project, name: createUniqueNumberedEntityName(project.name, projects.list(), id), activeWorldId })
    if (document) canvasDocuments.save(id, document)
    this.#reference(collectBlobHashesFromJsonValue(document), workspaceId, 'silent_repair_project', id)
    return true
  }

  #addProduction({ projectId, workspaceId, cache }: WorkspaceSilentRepairPlan['productionCaches'][number]): void {
    if (this.#core.repositories.projects.get(projectId)?.workspaceId !== workspaceId) throw new Error('Invalid repaired production owner.')
    const fault = findProductionFault(cache, projectId)
    if (fault) throw new Error(fault)
    // The project row was written by #addProject, and media versions need their own claims in
    // #addVersion, so both lists are emptied here. The selection below still reads the project row
    // from the original cache.
    this.#insertRows({ ...cache, projects: [], canvas_media_versions: [] }, workspaceId, projectId)
    const row = cache.projects.find(({ id }) => id === projectId)
    // An active id survives only if its row is in the cache. With episodes e1 and e2, an
    // active_episode_id of e9 becomes null.
    const among = (rows: Row[], id: unknown) => (rows.some((other) => other.id === id) ? id : null)
    this.#queries.setActiveProduction(projectId, among(cache.shows, row?.active_show_id), among(cache.episodes, row?.active_episode_id))
  }

  #addDraft(draft: Row): void {
    const worldId = draft.world_id
    if (typeof worldId !== 'string') throw new Error('Invalid repaired World draft identity.')
    if (draft.project_id !== null) throw new Error('Invalid repaired World draft owner.')
    const world = this.#core.repositories.worlds.getWorldRecord(worldId)
    // Leaving before the claim means that a draft whose world is absent doesn't use up its one
    // chance.
    if (!world) return
    const stored = this.#queries.findDraft(draft.id)
    if (stored && (stored.project_id !== null || stored.world_id !== worldId))
      throw new Error('Repaired draft identity belongs to another entity.')
    // The claim stands first so that it is recorded even when the draft, or an equivalent one, is
    // already stored. Behind the other tests it would be skipped, and a later repair could bring
    // the draft back after its deletion.
    if (!this.#claim('draft', world.workspaceId, String(draft.id)) || stored || this.#queries.hasEquivalentDraft(draft)) return
    this.#insertRows(createWorkspaceScopeCache({ world_draft_assets: [draft] }), world.workspaceId, worldId)
    announceWorldChange(this.#core, worldId)
  }

  #addVersion(version: LocalCanvasMediaVersion): boolean {
    const { projects, worlds, canvasDocuments, canvasMediaVersions } = this.#core.repositories
    const project = isLocalCanvasMediaVersion(version) && projects.get(version.projectId)
    if (!project) return false
    const { windowId, mediaKind, blobHash, createdAt } = version
    const node = toList(canvasDocuments.get(project.id)?.windows)
      .map(toRecord)
      .find(({ id }) => id === windowId)
    worlds.ensureAssetBlob({ blobHash, kind: mediaKind })
    // The window holds its current blob under a key made from the media kind, so a kind of image
    // reads imageBlobHash. The result tells the insert whether this version is the one on display.
    const isShown = readString(node?.data, `${mediaKind}BlobHash`) === blobHash
    // The claim is passed as a callback because the row id to be claimed is supplied by
    // insertRecovered. A null result means that nothing was inserted, and then no blob is bound.
    const id = canvasMediaVersions.insertRecovered(version, isShown, (rowId) => this.#claim('history', rowId))
    if (id)
      this.#core.blobReferences.bindBlobToWorkspace(blobHash, project.workspaceId, 'canvas_media_history', `${project.id}:${id}`, createdAt)
    return id !== null
  }

  #insertRows(rows: WorkspaceScopeCache, workspaceId: string, ownerId: string): void {
    // The checks, the blob search and the insert all use this filtered cache, never the rows as
    // they were passed in.
    const cache = withoutMissingWorlds(this.#core.db, rows)
    for (const row of Object.values(cache).flat()) {
      // Null or absent world ids pass; each id that is a string must name a world of this
      // workspace.
      for (const worldId of [row.world_id, row.promoted_world_id]) {
        if (typeof worldId === 'string') requireWorldInWorkspace(this.#core, worldId, workspaceId)
      }
    }
    if (cache.shots.some(({ scene_id }) => typeof scene_id === 'string' && !this.#queries.isSceneOfWorkspace(scene_id, workspaceId))) {
      throw new Error("Repaired Shot refers to another Workspace's Scene.")
    }
    // Searching the serialized cache finds hashes in any column without knowing which columns hold
    // them.
    this.#reference(findBlobHashesInText(JSON.stringify(cache)), workspaceId, 'silent_repair_production', ownerId)
    insertWorkspaceScopeCache(this.#core.db, cache, workspaceId)
  }

  #isFresh(kind: 'project' | 'world', id: string, workspaceId: string): boolean {
    this.#core.requireExecutionWorkspace(workspaceId)
    // The row is found even if it was deleted, so a deleted entity counts as present and isn't
    // added again.
    const row = this.#queries.findEntity(kind, id)
    if (row && row.workspaceId !== workspaceId) throw new Error('Silent repair entity belongs to another Workspace.')
    // Claiming comes first here too: an entity that is already stored or known to sync is still
    // marked, and later calls for it return false.
    return this.#claim('entity', workspaceId, `${kind}s`, id) && !row && !this.#queries.isKnownToSync(kind, id)
  }

  /** True only the first time for a thing, so that what the user deletes afterwards stays deleted. */
  #claim(kind: 'entity' | 'draft' | 'history', ...identity: string[]): boolean {
    const { settings } = this.#core.repositories
    const key = [`local_workspace.silent_repair_${kind}.v1`, this.#core.getActiveLocalWorkspaceId(), ...identity].join(':')
    // The old value has to be read before the key is set, or the first call would already look
    // like a repeat.
    const isFirst = settings.getJson(key) === null
    settings.setJson(key, true)
    return isFirst
  }

  #reference(blobHashes: Iterable<string>, workspaceId: string, type: BlobReferenceType, referenceId: string): void {
    for (const blobHash of blobHashes) {
      // The blob gets its record before the binding that refers to it.
      this.#core.repositories.worlds.ensureAssetBlob({ blobHash })
      this.#core.blobReferences.bindBlobToWorkspace(blobHash, workspaceId, type, referenceId)
    }
  }
}

/** Wherever they stand, also inside JSON columns and addresses. */
export function findBlobHashesInText(text: string): Set<string> {
  // Without a hit match returns null, which makes an empty set; a hash that occurs several times
  // is kept once.
  return new Set(text.match(/sha256:[0-9a-f]{64}/g))
}

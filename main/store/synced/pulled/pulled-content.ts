/*
 * Writes pulled projects, worlds and media into the local store, and keeps what this device is
 * still generating or had not yet sent. A large pull is first prepared in steps, without changing
 * the entity, and then applied in one write that replaces the content, binds the blobs and records
 * the revision and the snapshot. Preparation is optional: what is missing or outdated is worked
 * out during the write. Change events are sent separately, after a batch.
 */
import { listOverwrittenWork, replaceCanvasWork } from '#schema/canvas/replaced-work/index'
import { extensionFromMimeType } from '#schema/media-types'
import { isEqual } from '#schema/is-equal'
import { isRecord, type JsonRecord, toList, toRecord } from '#schema/record-reading'
import type { PulledSyncEntity, SyncEntityKey } from '#schema/records/sync-operation'
import { runAtOnce } from '#schema/run-at-once'
import type { WorldBundle } from '#schema/records/world'
import { withCharacterGendersAndVoices } from '#schema/worlds/character-voices'
import { withImagesOfBoth } from '#schema/worlds/merged-images'
import { withReplacedTexts } from '#schema/worlds/replaced-texts'
import { type PackedSnapshot, RepairQueries } from '../../../db'
import { storeBlobFile } from '../../blobs/blob-files'
import type { AssetFacts, BlobStore } from '../../blobs/blob-store'
import { runInSteps } from '../../../platform/run-in-steps'
import type { CanvasDocuments } from '../../canvas/canvas-documents'
import type { CanvasMediaVersions } from '../../canvas/canvas-media-versions'
import { isGenerating, withOrdersElsewhere, withOwnGenerationOnly } from '../../packages/executable-generation'
import type { StoreCore } from '../../store-core'
import { addUntoldReplacements } from '../../untold-replacements'
import { replaceWorldUnderRuns } from '../../worlds/world-bundles'
import { type ArrivingCanvas, mapCanvas, prepareArrivingCanvas, settleArrivingCanvas } from './arriving-canvas'
import {
  readLocalProjectFromSyncPayload,
  readLocalWorldBundleFromSyncPayload,
  readSyncAssetBlobHashes,
  readSyncRows,
  readWorldGenerationStatesFromSyncPayload,
  validateSyncWorldBundle,
} from './payload-readers'
import { readAwaitedWorld } from '../awaited-world'
import { keepLockedPictures } from '../locked-pictures'
import { packSnapshot } from '../pack-snapshot'
import { changeLeftOut, readLeftOut } from '../left-out'
import { bindWaitingProjects, releaseProjects } from '../waiting-projects'
import { findWorldInWorkspace, replaceProjectProductionFromSync, replaceWorldDraftsFromSync } from './pulled-production'

export interface PulledAsset extends Omit<AssetFacts, 'generationSource'> {
  workspaceId: string
  blobHash: string
  content: AsyncIterable<Uint8Array>
}

/** What `prepare` has made of a pulled project or world, since it takes long for a large one. */
export interface PreparedPull {
  /**
   * Packed from the settled payload, and stored as it is when the entity is applied.
   */
  snapshot: PackedSnapshot
  /**
   * Undefined for a world or a deletion, and for a canvas that couldn't be prepared.
   * `#applyProject` then settles the canvas itself.
   */
  canvas: ArrivingCanvas | undefined
}

const PROJECT_SCOPES = ['projects', 'canvas', 'shows', 'episodes', 'shots', 'draft_assets'] as const

/** Takes in what the account's other devices made. It goes past the store's writers, which would queue it for the cloud again. */
export class PulledContent {
  readonly #core: StoreCore
  readonly #blobs: BlobStore
  readonly #canvas: CanvasDocuments
  readonly #mediaVersions: CanvasMediaVersions

  constructor(core: StoreCore, blobs: BlobStore, canvas: CanvasDocuments, mediaVersions: CanvasMediaVersions) {
    this.#core = core
    this.#blobs = blobs
    this.#canvas = canvas
    this.#mediaVersions = mediaVersions
  }

  /** All or nothing, and untold until `emitPulledSyncBatchChanges`. False when an open conflict holds the entity. */
  applyPulledSyncEntity(pulled: PulledSyncEntity, prepared?: PreparedPull): boolean {
    try {
      return this.#apply(pulled, prepared)
    } finally {
      // This runs on each way out: after success, after the false for an open conflict and after a
      // throw. A pull that never came to use its prepared content doesn't leave it behind.
      if (prepared?.canvas?.content) this.#core.repositories.canvasDocuments.discardContent(prepared.canvas.content)
    }
  }

  #apply(pulled: PulledSyncEntity, prepared: PreparedPull | undefined): boolean {
    const core = this.#core
    const { workspaceId, entityType, entityId, payload, serverRevision } = pulled
    const { syncOperations } = core.repositories
    const { kind, ownerId } = core.requireExecutionWorkspace(workspaceId)
    // Checked before the write begins, so a pull for another account or a workspace that isn't
    // personal touches no row.
    if (kind !== 'personal' || ownerId !== core.getAccessContext().userId) {
      throw new Error('Pulled entity does not belong to the active personal workspace.')
    }
    // An entity in conflict keeps its content, revision and snapshot as they are.
    if (syncOperations.hasUnresolvedConflict(workspaceId, entityType, entityId)) return false
    core.write(() => {
      // An id may be taken already by an entity of another workspace, which must not be
      // overwritten.
      const stored = new RepairQueries(core.db).findEntity(entityType, entityId)
      if (stored && stored.workspaceId !== workspaceId) throw new Error(`Pulled ${entityType} ${entityId} belongs to another Workspace.`)
      // Read before anything is changed, so an invalid hash fails the pull at once.
      const blobHashes = readSyncAssetBlobHashes(payload)
      if (pulled.deletedAt !== null) this.#archive(pulled)
      else if (entityType === 'project') this.#applyProject(pulled, prepared?.canvas)
      else this.#applyWorld(pulled)
      // Applying inserts the rows of the asset blobs, so the bindings that name them come after
      // it.
      this.#bindBlobs(pulled, blobHashes)
      syncOperations.setPulledRevision(workspaceId, entityType, entityId, serverRevision)
      // The packed text saves settling the payload again inside the write. A deletion takes the
      // other way, prepared or not, since its snapshot is kept differently.
      if (prepared && pulled.deletedAt === null) syncOperations.rememberPackedSnapshot(pulled, serverRevision, prepared.snapshot.text)
      else this.rememberPulledSnapshot(pulled)
    })
    return true
  }

  /** With time for other work. */
  async prepare(pulled: PulledSyncEntity): Promise<PreparedPull> {
    // The snapshot and the canvas are made from the same payload, but differ: the snapshot records
    // what the other device sent, while the canvas is merged with what is stored here.
    const { entityId, deletedAt, payload } = pulled
    const snapshot = await packSnapshot(await runInSteps(settleSnapshot(pulled)))
    const arriving = deletedAt === null ? payload.canvas : undefined
    return { snapshot, canvas: isRecord(arriving) ? await prepareArrivingCanvas(this.#core, this.#canvas, entityId, arriving) : undefined }
  }

  /** What `wouldEndOwnRun` and `prepare` read. */
  async readAhead({ entityType, entityId }: PulledSyncEntity): Promise<void> {
    // A failure to read is passed over, since `#readCanvas` treats an unreadable canvas as none.
    if (entityType === 'project' && this.#core.repositories.projects.get(entityId)) await this.#canvas.readAhead(entityId).catch(() => {})
  }

  /** Whether it lacks a node or an asset for which this device is generating something, which would be paid for nothing. */
  wouldEndOwnRun({ entityType, entityId, payload, deletedAt }: PulledSyncEntity): boolean {
    if (deletedAt !== null) return false
    const { canvas, bundle } = payload
    if (entityType === 'project') {
      // If node a is generating here and only node b arrives, the answer is true. If a arrives as
      // well, it is false, whatever state it has there.
      const kept = listIds(toRecord(canvas).windows)
      const nodes = this.#core.repositories.projects.get(entityId) ? toList(this.#readCanvas(entityId)?.windows) : []
      return nodes.map(toRecord).some(({ id, data }) => !kept.has(id) && isGenerating(data))
    }
    const { worlds, worldAssetGenerationStates: states } = this.#core.repositories
    // The world is loaded only if something is running for it.
    const runs = states.listFollowed(entityId).filter(({ state }) => isGenerating(state))
    const world = runs.length > 0 && worlds.getWorld(entityId)
    if (!world) return false
    // An entity counts only if it is here now and missing from what arrives. A run whose character
    // is already gone here has nothing left to lose.
    const [here, kept] = [world, toRecord(bundle)].map(({ characters, scenes, props }) => listIds(characters, scenes, props))
    return runs.some((run) => here?.has(run.entityId) && !kept?.has(run.entityId))
  }

  /**
   * The slower counterpart of the packed snapshot: it settles the payload in one go, as a write
   * can't pause for other work.
   */
  rememberPulledSnapshot(pulled: PulledSyncEntity): void {
    const { syncOperations } = this.#core.repositories
    if (pulled.deletedAt !== null) syncOperations.keepSnapshotOfDeleted(pulled, pulled.serverRevision)
    else syncOperations.rememberSnapshot(pulled, pulled.serverRevision, runAtOnce(settleSnapshot(pulled)))
  }

  /** Only the shows, episodes, shots and drafts of a project, whose own content stays. */
  applyPulledProduction(pulled: PulledSyncEntity): void {
    const { entityId, workspaceId, payload } = pulled
    this.#core.write(() => {
      replaceProjectProductionFromSync(this.#core, entityId, workspaceId, payload)
      this.#canvas.copies.forget(entityId)
      // Just the production is passed on, so blobs listed on the payload itself aren't bound by
      // this.
      this.#bindBlobs(pulled, readSyncAssetBlobHashes({ production: payload.production }))
    })
  }

  emitPulledSyncBatchChanges(entities: readonly Omit<SyncEntityKey, 'workspaceId'>[]): void {
    const idsOf = (type: string) => entities.filter(({ entityType }) => entityType === type).map(({ entityId }) => entityId)
    const [projectIds, worldIds] = [idsOf('project'), idsOf('world')]
    // Projects alone give one event for each scope, with their ids. Worlds alone give `worlds` and
    // `projects`, both with the world ids. When both are in the batch, `projects` has been told by
    // this loop and isn't repeated below.
    if (projectIds.length > 0) for (const scope of PROJECT_SCOPES) this.#core.emitChange(scope, { projectIds })
    if (worldIds.length === 0) return
    this.#core.emitChange('worlds', { worldIds })
    if (projectIds.length === 0) this.#core.emitChange('projects', { worldIds })
  }

  /** Nothing stays of bytes that aren't those of the hash. */
  storePulledSyncAsset({ workspaceId, blobHash, content, ...facts }: PulledAsset): Promise<void> {
    const core = this.#core
    return core.writeInSteps(async () => {
      // Asked before the content is read, so nothing is stored for a workspace that can't be used.
      core.requireExecutionWorkspace(workspaceId)
      // The file comes first and the rows follow in one write, so no row names a file that has yet
      // to be stored.
      const { filePath, sizeBytes } = await storeBlobFile(core.assetRoot, content, extensionFromMimeType(facts.mimeType), blobHash)
      core.write(() => {
        const generationSource = { source: 'personal_sync', workspaceId }
        // The size is the one found while storing, and stands after the facts so that it wins over
        // one they may carry.
        core.repositories.worlds.ensureAssetBlob({ ...facts, blobHash, sizeBytes, generationSource })
        this.#blobs.registerAssetFilePath(blobHash, filePath)
        core.blobReferences.bindBlobToWorkspace(blobHash, workspaceId, 'personal_sync', blobHash)
        core.emitChange('assets', { entityId: blobHash })
      })
    }, 'media')
  }

  #bindBlobs({ workspaceId, entityType, entityId }: SyncEntityKey, blobHashes: Iterable<string>): void {
    const { blobReferences } = this.#core
    // The owner of a binding is written as, for example, `project:abc`, so the same blob can be
    // bound by several entities.
    for (const hash of blobHashes) blobReferences.bindBlobToWorkspace(hash, workspaceId, 'sync_entity', `${entityType}:${entityId}`)
  }

  /** The other device may only have moved it to the recycle bin, and media history and conversations are in no snapshot. */
  #archive({ workspaceId, entityType, entityId }: SyncEntityKey): void {
    const { projects, worlds } = this.#core.repositories
    if (entityType === 'world') {
      // Projects that use the world are released along with it.
      worlds.archiveWorld(entityId)
      releaseProjects(this.#core, entityId, workspaceId)
    } else if (projects.get(entityId)) projects.archive(entityId)
  }

  #applyProject({ workspaceId, entityId, payload }: PulledSyncEntity, prepared: ArrivingCanvas | undefined): void {
    const { projects, canvasDocuments, pulledRows } = this.#core.repositories
    const project = readLocalProjectFromSyncPayload(payload, workspaceId)
    if (project.id !== entityId) throw new Error('Pulled project id does not match its sync entity.')
    // Has to be asked before the upsert below, after which the project is always found. It is also
    // true for a project that was never here.
    const isReturning = !projects.get(entityId)
    const { activeWorldId } = project
    const world = activeWorldId && findWorldInWorkspace(this.#core, activeWorldId, workspaceId)
    const isWorldHere = world && world.deletedAt === null
    // A world that is absent or archived here can't be the active one. The project is stored
    // without it, and the wish is noted below.
    projects.upsert({ ...project, activeWorldId: isWorldHere ? activeWorldId : null })
    // The production goes along only if the world is absent altogether, not if it is archived.
    // Once the world is here, the undefined takes the place of an earlier note.
    const awaited = activeWorldId && !isWorldHere ? readAwaitedWorld(activeWorldId, world ? undefined : payload.production) : undefined
    changeLeftOut(this.#core, workspaceId, { awaitedWorlds: { [entityId]: awaited } })
    pulledRows.reviveProject(entityId)
    // The canvas may have been edited between `prepare` and now. Prepared work counts only if
    // revision and time of change are still the same; otherwise the canvas is read and settled
    // again, in one go.
    const version = canvasDocuments.getVersion(entityId)
    const isCurrent = prepared && isEqual(prepared.version, version)
    const stored = isCurrent ? prepared.stored : this.#readCanvas(entityId)
    // Clears the way where the document here is unreadable or missing, and removes it where the
    // payload brings no canvas.
    if (!stored || !isRecord(payload.canvas)) canvasDocuments.delete(entityId)
    if (isRecord(payload.canvas)) {
      const settled = isCurrent ? prepared : runAtOnce(settleArrivingCanvas(payload.canvas, stored, version))
      // `#hadUnsentEdits` is asked last because a yes clears the note, which must not be spent on
      // a project that isn't returning or has no canvas to merge.
      const canvas =
        isReturning && stored && this.#hadUnsentEdits(workspaceId, `project:${entityId}`) ? withDeletedWork(settled, stored) : settled
      if (stored) this.#mediaVersions.keepReplacedMedia(entityId, stored, payload.canvas)
      if (stored) addUntoldReplacements(this.#core, entityId, canvas.overwritten)
      // Prepared content exists only where no canvas was stored. Merging deleted work needs a
      // stored one, so content that is handed over here always belongs to the document beside it.
      this.#canvas.storeArriving(entityId, stored, canvas.document, canvas.content)
    }
    replaceProjectProductionFromSync(this.#core, entityId, workspaceId, payload)
  }

  /** Of something that returns: whether the other devices may lack what was made here right before the deletion. Asked once. */
  #hadUnsentEdits(workspaceId: string, key: string): boolean {
    const hadUnsent = readLeftOut(this.#core, workspaceId).unsentBeforeDeletion[key] === true
    // Cleared within the same write as the merge, so a later return of the same entity doesn't
    // bring the old work back again.
    if (hadUnsent) changeLeftOut(this.#core, workspaceId, { unsentBeforeDeletion: { [key]: undefined } })
    return hadUnsent
  }

  /** Null for a world that wasn't deleted, or of which the other devices have had everything. */
  #reviveWorld(workspaceId: string, worldId: string): WorldBundle | null {
    const { worlds } = this.#core.repositories
    const { name, status, deletedAt } = worlds.findWorldStanding(worldId) ?? {}
    // An unknown world has no standing and ends here too. The note about unsent edits is asked
    // last, so it stays for a world that isn't revived.
    if (!deletedAt || name === undefined || status === undefined || !this.#hadUnsentEdits(workspaceId, `world:${worldId}`)) return null
    worlds.reviveWorld(worldId, name, status)
    return worlds.getWorld(worldId)
  }

  /** Null also for a damaged document, which the cloud's replaces. */
  #readCanvas(projectId: string): JsonRecord | null {
    try {
      return this.#canvas.peekCanvasDocument(projectId)
    } catch {
      return null
    }
  }

  #applyWorld({ workspaceId, entityId, payload }: PulledSyncEntity): void {
    const { worldAssetGenerationStates: states, pulledRows } = this.#core.repositories
    for (const blob of readSyncRows(payload.assetBlobs, 'asset blobs')) pulledRows.insertSyncRow('asset_blobs', blob)
    const bundle = readLocalWorldBundleFromSyncPayload(payload)
    // Both checks come before the world here is revived or replaced.
    validateSyncWorldBundle(bundle, entityId, workspaceId)
    const arriving = keepLockedPictures(this.#core, withCharacterGendersAndVoices(bundle))
    // Only a world that was deleted with unsent edits is merged, images first and then texts. For
    // others the arriving bundle is taken alone.
    const deleted = this.#reviveWorld(workspaceId, entityId)
    const settled = deleted ? withReplacedTexts(withImagesOfBoth(arriving, deleted), deleted) : arriving
    // Read before the world is replaced, so that the states are those from before the pull.
    const known = new Map(states.list(entityId).map((stored) => [stored.entityId, stored.state]))
    const { runs } = replaceWorldUnderRuns(this.#core, settled, workspaceId, 'device')
    const ownRunIds = new Map(runs.map((run) => [run.entityId, run.state.generationRunId]))
    for (const pulled of readWorldGenerationStatesFromSyncPayload(payload, entityId)) {
      const state = withOwnGenerationOnly(pulled.state, known.get(pulled.entityId))
      // Say this device runs r1 for a character. A pulled state that is complete with r1 is
      // stored, as the run has ended. One that is complete with r2, or not complete, is skipped.
      // Entities without a run here take what is pulled.
      const hasEndedThere = state.status === 'complete' && state.generationRunId === ownRunIds.get(pulled.entityId)
      if (!ownRunIds.has(pulled.entityId) || hasEndedThere) states.upsert({ ...pulled, state })
    }
    replaceWorldDraftsFromSync(this.#core, entityId, workspaceId, payload)
    // Comes last, when the world and its drafts are in place for the projects that wait for it.
    bindWaitingProjects(this.#core, entityId, workspaceId)
  }
}

/** Another device brings a deleted project back as it has it. What was written here before the deletion, it may never have got. */
function withDeletedWork(arriving: ArrivingCanvas, stored: JsonRecord): ArrivingCanvas {
  // The overwritten work is listed again, because the earlier list was made against the document
  // before the deleted work was put back.
  const document = replaceCanvasWork(stored, arriving.document, 'device')
  return { ...arriving, document, overwritten: listOverwrittenWork(stored, document) }
}

/** With the runs of other devices as this one stores them: else they would look like something that it has changed. */
function* settleSnapshot({ payload: { canvas, generationStates, ...payload } }: PulledSyncEntity): Generator<void, JsonRecord> {
  // A canvas that isn't a record passes through unchanged. `prepare` runs this in steps and
  // `rememberPulledSnapshot` at once, so both store the same form.
  const settled = isRecord(canvas) ? yield* mapCanvas(canvas, withOrdersElsewhere) : canvas
  return { ...payload, canvas: settled, generationStates: withOrdersElsewhere(generationStates) }
}

/**
 * One set for all lists given, so characters, scenes and props share it.
 */
const listIds = (...lists: unknown[]) => new Set(lists.flatMap(toList).map((entry) => toRecord(entry).id))

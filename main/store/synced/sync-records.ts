import type { JsonRecord } from '#schema/record-reading'
import type { PersonalSyncConflict, SyncEntityKey, SyncEntityStatus, SyncEntityType, SyncOperation } from '#schema/records/sync-operation'
import type { WorldBundle } from '#schema/records/world'
import { duplicateWorldBundle } from '#schema/worlds/world-bundle-copy'
import { runInSteps } from '../../platform/run-in-steps'
import type { CanvasDocuments } from '../canvas/canvas-documents'
import type { StoreCore } from '../store-core'
import { readLeftOut } from './left-out'
import { packSnapshot } from './pack-snapshot'
import { readProjectSyncPayload, readWorldSyncSnapshot } from './sync-snapshots'
import { storeWorldBundle } from '../worlds/world-bundles'

/** Where projects and worlds stand with the cloud, and the steps of the queue that need their content. */
export class SyncRecords {
  readonly #core: StoreCore
  readonly #canvas: CanvasDocuments

  constructor(core: StoreCore, canvas: CanvasDocuments) {
    this.#core = core
    this.#canvas = canvas
  }

  getPersonalSyncStatus(entityType: SyncEntityType, entityId: string): SyncEntityStatus {
    const { worlds, projects, syncOperations, syncState } = this.#core.repositories
    const workspaceId = (entityType === 'world' ? worlds.getWorldRecordIncludingDeleted(entityId) : projects.get(entityId))?.workspaceId
    if (!workspaceId || this.#core.requireExecutionWorkspace(workspaceId).kind !== 'personal') return 'local_only'
    if (syncOperations.hasUnresolvedConflict(workspaceId, entityType, entityId)) return 'conflict'
    const entity = { workspaceId, entityType, entityId }
    const { awaitedFiles, absentFiles, unsentFiles } = readLeftOut(this.#core, workspaceId)
    const key = `${entityType}:${entityId}`
    const { id, status } = this.getSyncEntityOperation(entity) ?? {}
    if (id !== undefined && status === 'failed') return syncOperations.isTooLarge(id) ? 'oversized' : status
    const absences = Object.values(absentFiles[key] ?? {})
    if (awaitedFiles[key] || absences.includes('coming')) return 'arriving'
    if (status === 'pending') return status
    if (syncState.isBeingPushed(entity)) return 'syncing'
    const { serverRevision, dirty } = syncState.getEntityState(entity)
    if (serverRevision === null || dirty) return 'pending'
    return unsentFiles[key] || absences.length > 0 ? 'incomplete' : 'synced'
  }

  listPersonalSyncConflicts(): PersonalSyncConflict[] {
    const { userId } = this.#core.getAccessContext()
    if (userId === null) return []
    const { workspaces, syncState } = this.#core.repositories
    const workspaceId = workspaces.ensurePersonal(userId).id
    return syncState.listOpenConflicts(workspaceId).map(({ name, ...conflict }) => ({
      ...conflict,
      name: typeof name === 'string' && name.trim() !== '' ? name : (this.#findName(conflict) ?? conflict.entityId),
      localOperationId: this.getSyncEntityOperation({ ...conflict, workspaceId })?.id ?? '',
    }))
  }

  /** A change that was never sent has no snapshot that tells it. */
  #findName({ entityType, entityId }: Pick<PersonalSyncConflict, 'entityType' | 'entityId'>): string | undefined {
    const { worlds, projects } = this.#core.repositories
    return (entityType === 'world' ? worlds.getWorldRecord(entityId) : projects.get(entityId))?.name
  }

  /** The entity's newest change that waits, has failed or is in conflict. */
  getSyncEntityOperation({ workspaceId, entityType, entityId }: SyncEntityKey): SyncOperation | null {
    return this.#core.repositories.syncOperations.getLatestActionable(workspaceId, entityType, entityId)
  }

  getWorldSyncSnapshot(worldId: string): JsonRecord {
    return readWorldSyncSnapshot(this.#core, worldId)
  }

  readSnapshot(entityType: string, entityId: string): JsonRecord {
    if (entityType === 'world') return this.getWorldSyncSnapshot(entityId)
    this.#core.requireProject(entityId)
    this.#canvas.copies.bringUpToDate(entityId)
    return readProjectSyncPayload(this.#core, entityId)
  }

  /**
   * For one project or world at a time, since a large one takes a while. False when there is none left. Without what both had in
   * common, an outdated copy that is edited would win over newer work from elsewhere.
   */
  rememberNextUnchangedSnapshot(workspaceId: string): boolean {
    const { syncOperations } = this.#core.repositories
    const entity = syncOperations.findUnchangedWithoutSnapshot(workspaceId)
    if (entity) syncOperations.rememberSnapshot(entity, entity.serverRevision, this.#findSnapshot(entity))
    return entity !== undefined
  }

  /** For what has come out of a folder: when the account's other devices have gone on with it, both sides go back to this. */
  async rememberArrival(entityType: SyncEntityType, entityId: string): Promise<void> {
    const { worlds, projects, syncOperations, syncState } = this.#core.repositories
    const workspaceId = (entityType === 'world' ? worlds.getWorldRecord(entityId) : projects.get(entityId))?.workspaceId
    if (!workspaceId || this.#core.requireExecutionWorkspace(workspaceId).kind !== 'personal') return
    if (syncState.getEntityState({ workspaceId, entityType, entityId }).serverRevision !== null) return
    const { text } = await packSnapshot(await this.#readInSteps(entityType, entityId))
    syncOperations.rememberPackedSnapshot({ workspaceId, entityType, entityId }, 0, text)
  }

  /** Empty for what is deleted or damaged, so that it isn't read again each time. */
  #findSnapshot({ entityType, entityId }: { entityType: string; entityId: string }): JsonRecord {
    try {
      return this.readSnapshot(entityType, entityId)
    } catch {
      return {}
    }
  }

  /**
   * A change is queued without its snapshot, which would cost every save more than the save itself. Once an attempt to send it has been
   * made, it has one, so that each sends the same under the same key. Fails for a project whose canvas can't be read.
   */
  withSnapshot(operation: SyncOperation): SyncOperation {
    return hasSnapshot(operation) ? operation : { ...operation, payload: this.readSnapshot(operation.entityType, operation.entityId) }
  }

  /** For sending it. A large canvas is read in steps, between which other work has its turn. */
  async takeSnapshot(operation: SyncOperation): Promise<JsonRecord> {
    return hasSnapshot(operation) ? operation.payload : this.#readInSteps(operation.entityType, operation.entityId)
  }

  async #readInSteps(entityType: string, entityId: string): Promise<JsonRecord> {
    if (entityType !== 'project') return this.readSnapshot(entityType, entityId)
    await this.#canvas.copies.bringUpToDateInSteps(entityId)
    const canvas = await runInSteps(this.#core.repositories.canvasDocuments.getInSteps(entityId))
    return readProjectSyncPayload(this.#core, entityId, canvas)
  }

  resolvePersonalSyncLocalWins(entity: SyncEntityKey, serverRevision: number): void {
    const { workspaceId, entityType, entityId } = entity
    if (!this.#core.repositories.syncOperations.getConflicted(workspaceId, entityType, entityId)) {
      throw new Error('Sync conflict is no longer current.')
    }
    this.#queueOver(entity, serverRevision)
  }

  /** Needs no recorded conflict. */
  resolveWorldSyncLocalWins(worldId: string, serverRevision: number): void {
    const { workspaceId } = this.#core.repositories.worlds.requireWorld(worldId)
    this.#queueOver({ workspaceId, entityType: 'world', entityId: worldId }, serverRevision)
  }

  /** Also when that copy has been deleted since. */
  getPersonalWorldForkTarget(sourceWorldId: string): string | null {
    const { userId } = this.#core.getAccessContext()
    return userId === null ? null : this.#core.repositories.syncState.getWorldCopyId(userId, sourceWorldId)
  }

  /** The active account's own copy of a world that all users of this computer share. It is made once and goes its own way. */
  createPersonalWorldFork(sourceWorldId: string, { renewsDeleted = false } = {}): WorldBundle {
    const { userId } = this.#core.getAccessContext()
    if (userId === null) throw new Error('Authentication is required to create a personal World.')
    const { worlds, workspaces, syncState } = this.#core.repositories
    const source = worlds.getTravellingWorld(sourceWorldId)
    if (!source || !this.isSharedWorkspace(source.world.workspaceId)) {
      throw new Error('Only a local shared World can be copied into a personal Workspace.')
    }
    const targetId = this.getPersonalWorldForkTarget(sourceWorldId)
    if (targetId !== null) {
      const target = worlds.getWorld(targetId)
      if (target) return target
      if (!renewsDeleted) throw new Error('The mapped personal World copy is unavailable.')
    }
    return this.#core.write(() => {
      const copy = duplicateWorldBundle(source)
      const named = { ...copy, world: { ...copy.world, name: source.world.name } }
      const stored = storeWorldBundle(this.#core, named, workspaces.ensurePersonal(userId).id)
      syncState.recordWorldCopy(userId, sourceWorldId, stored.world.id)
      return stored
    })
  }

  isSharedWorkspace(workspaceId: string): boolean {
    return this.#core.requireExecutionWorkspace(workspaceId).kind === 'local_shared'
  }

  /** What is here now counts, whatever the change in conflict was: a deleted project may have been restored since. */
  #queueOver({ workspaceId, entityType, entityId }: SyncEntityKey, serverRevision: number): void {
    const core = this.#core
    const { worlds, projects, syncOperations } = core.repositories
    core.requireExecutionWorkspace(workspaceId)
    core.write(() => {
      syncOperations.prepareEntityForLocalWins(workspaceId, entityType, entityId, serverRevision)
      if (entityType === 'world' && worlds.getWorldRecord(entityId)) core.enqueueWorldSync(entityId)
      else if (entityType === 'project' && projects.get(entityId)) core.enqueueProjectSync(entityId)
      else core.enqueueSyncDeletion(entityType, entityId, workspaceId)
    }, 'none')
  }
}

const hasSnapshot = ({ operationType, payload }: SyncOperation) => operationType === 'delete' || Object.keys(payload).length > 0

import { AsyncLocalStorage } from 'node:async_hooks'
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { Database } from 'better-sqlite3'
import type { GenerationOwnership } from '#schema/records/generation-task'
import type { LocalStoreChange, LocalStoreChangeDetails, LocalStoreScope } from '#schema/records/local-store-change'
import type { LocalProject } from '#schema/records/project'
import { LOCAL_SHARED_WORKSPACE_ID, type Workspace } from '#schema/records/workspace'
import { DATABASE_FILE_NAME, openDatabase, type SchemaMode } from '../db'
import { workspaceFailure } from './folders/workspace-failure'
import { BlobReferences } from './blobs/blob-references'
import { currentDesktopExecutionScope, outsideDesktopExecutionScope, remoteWorkspaceId } from './execution-scope'
import { FolderBindings } from './folders/folder-bindings'
import { FolderSnapshots } from './folders/folder-snapshots'
import { type AnnouncedChange, mergeChanges } from './store-changes'
import { createRepositories, type StoreRepositories } from './store-repositories'
import { chooseCloudForNewAccount } from './store-settings'
import { queueForCloud, type SyncRequest } from './synced/sync-queue'

export interface StoreOptions {
  /** Holds the database and, until a workspace folder takes them over, the media files. */
  userDataFolder: string
  schemaMode?: SchemaMode
}

/**
 * What a write needs of the workspace folder. "content": that it takes changes. "media": only that media files can be kept,
 * for the results of work that was accepted earlier. "none" is for settings and for the program's own repairs.
 */
export type WriteGuard = 'content' | 'media' | 'none'

export type ExecutionMode = 'cloud_account' | 'local_byok'

interface Operation {
  guard: WriteGuard
  userId: string | null
  localWorkspaceId: string | null
  /** Timers and listeners that the operation left behind are no part of it. */
  ended: boolean
}

interface OpenWrite {
  changes: AnnouncedChange[]
  syncRequests: SyncRequest[]
  /** Nobody has asked the workspace folder for the write that joins next. */
  isUnasked?: boolean
}

/** What all parts of the store share: the open database, whose content may be seen, and the way every write takes. */
export class StoreCore {
  readonly userDataFolder: string
  readonly db: Database
  readonly repositories: StoreRepositories
  readonly folderBindings: FolderBindings
  readonly folderSnapshots: FolderSnapshots
  readonly blobReferences: BlobReferences
  /** Where media files were kept before there were workspace folders. */
  readonly legacyAssetRoot: string
  /** Where new media files are written. */
  assetRoot: string

  #userId: string | null = null
  #localWorkspaceId: string | null = null
  #guards: Record<WriteGuard, () => void> = { content: () => {}, media: () => {}, none: () => {} }
  #write: OpenWrite | null = null
  #heldBack: LocalStoreChange[] | null = null
  readonly #operations = new AsyncLocalStorage<Operation | null>()
  readonly #runningOperations = new Set<Promise<unknown>>()
  #hold: Promise<unknown> | null = null
  readonly #changeListeners = new Set<(change: LocalStoreChange) => void>()
  readonly #accessListeners = new Set<() => void>()

  constructor({ userDataFolder, schemaMode }: StoreOptions) {
    this.userDataFolder = userDataFolder
    this.legacyAssetRoot = join(userDataFolder, 'assets', 'blobs')
    this.assetRoot = this.legacyAssetRoot
    mkdirSync(this.legacyAssetRoot, { recursive: true })
    this.db = openDatabase(join(userDataFolder, DATABASE_FILE_NAME), schemaMode)
    try {
      this.repositories = createRepositories(this.db, this)
      this.folderBindings = new FolderBindings(this.db)
      this.folderSnapshots = new FolderSnapshots(this.repositories.settings)
      this.blobReferences = new BlobReferences(this)
      this.restoreLocalWorkspaceScope()
      // What the previous process left unfinished, of every account.
      this.repositories.syncOperations.recoverInterrupted()
      this.repositories.projects.clearDanglingActiveWorldReferences()
      this.repositories.generationTasks.recoverInterruptedTasks()
    } catch (error) {
      this.db.close()
      throw error
    }
  }

  close(): void {
    this.db.close()
  }

  /** The store stays usable, since the program goes on when the installation fails. */
  prepareForAppUpdate(): void {
    this.db.pragma('wal_checkpoint(TRUNCATE)')
  }

  getAccessContext(): { userId: string | null } {
    return { userId: this.#userId }
  }

  setAccessContext(userId: string | null): void {
    const localWorkspaceId = this.folderBindings.findActiveScope(userId)
    if (userId !== null) this.repositories.workspaces.ensurePersonal(userId)
    const changed = userId !== this.#userId
    this.#activate(userId, localWorkspaceId)
    if (!changed) return
    if (userId !== null) chooseCloudForNewAccount(this.repositories.settings, userId)
    this.emitChange('settings')
  }

  getActiveLocalWorkspaceId(): string | null {
    return this.#localWorkspaceId
  }

  /** Finds out again which local shared workspace belongs to the account's folder. */
  restoreLocalWorkspaceScope(): void {
    this.activateLocalWorkspace(this.folderBindings.findActiveScope(this.#userId))
  }

  activateLocalWorkspace(workspaceId: string | null): void {
    this.#activate(this.#userId, workspaceId)
  }

  /** The listener is called whenever another account or local shared workspace became the active one. */
  onAccessChange(listener: () => void): () => void {
    this.#accessListeners.add(listener)
    return () => this.#accessListeners.delete(listener)
  }

  listWorkspaces(): Workspace[] {
    const workspaces = this.repositories.workspaces.listAccessible(this.#userId, this.#localWorkspaceId ?? '')
    const onlyId = remoteWorkspaceId()
    return onlyId === undefined ? workspaces : workspaces.filter(({ id }) => id === onlyId)
  }

  accessibleWorkspaceIds(): string[] {
    return this.listWorkspaces().map((workspace) => workspace.id)
  }

  requireExecutionWorkspace(workspaceId: string): Workspace {
    const workspace = this.listWorkspaces().find(({ id }) => id === workspaceId)
    if (!workspace) throw new Error(`Workspace ${workspaceId} is not accessible.`)
    return workspace
  }

  /** Where new content goes when nothing names its workspace. */
  creationWorkspace(): Workspace {
    const scope = currentDesktopExecutionScope(this.#userId)
    if (scope) return this.requireExecutionWorkspace(scope.workspaceId)
    if (this.#userId !== null) return this.repositories.workspaces.ensurePersonal(this.#userId)
    if (this.#localWorkspaceId !== null) return this.repositories.workspaces.ensureLocal(this.#localWorkspaceId)
    return this.requireExecutionWorkspace(LOCAL_SHARED_WORKSPACE_ID)
  }

  resolveGenerationOwnership(
    workspaceId: string | undefined,
    mode: ExecutionMode,
  ): GenerationOwnership & { targetWorkspaceKind: Workspace['kind'] } {
    const workspace = workspaceId === undefined ? this.creationWorkspace() : this.requireExecutionWorkspace(workspaceId)
    const actorId = this.#userId
    if (mode === 'cloud_account' && actorId === null) throw new Error('Authentication is required for cloud generation.')
    return {
      workspaceId: workspace.id,
      targetWorkspaceKind: workspace.kind,
      actorType: actorId === null ? 'anonymous' : 'user',
      actorId,
      billingOwnerId: mode === 'cloud_account' ? actorId : null,
    }
  }

  requireProject(projectId: string): LocalProject {
    return this.repositories.projects.requireAccessible(projectId)
  }

  /** The check refuses changes of content by throwing. It replaces the one before. */
  setWorkspaceWriteGuard(check: () => void): void {
    this.#guards = { ...this.#guards, content: check }
  }

  /** As `setWorkspaceWriteGuard`, for media files and the results of generations. */
  setWorkspaceMediaWriteGuard(check: () => void): void {
    this.#guards = { ...this.#guards, media: check }
  }

  assertWorkspaceWritable(): void {
    this.#assertMayWrite('content')
  }

  /**
   * The way of every write. The workspace folder is asked first; then all that `work` does is one transaction, together with
   * what it queues for the cloud; the changes it announces are told after the commit, one a scope. A write inside another's
   * work joins that one: the outer write has asked, and commits and tells for both.
   */
  write<Result>(work: () => Result, guard?: WriteGuard): Result {
    if (this.#write?.isUnasked) return this.#askAndJoinWrite(this.#write, work, guard)
    if (this.#write) return this.#joinWrite(this.#write, work)
    this.#assertMayWrite(guard)
    const write: OpenWrite = { changes: [], syncRequests: [] }
    const result = this.db.transaction(() => {
      this.#write = write
      try {
        const result = work()
        if (!this.#heldBack) queueForCloud(this, write.syncRequests)
        return result
      } finally {
        this.#write = null
      }
    })()
    for (const change of mergeChanges(write.changes)) this.#announce(change)
    return result
  }

  /** One transaction around writes of which each asks the workspace folder as it would alone. */
  writeTogether<Result>(work: () => Result): Result {
    if (this.#write) return this.#joinWrite(this.#write, work)
    return this.write(() => {
      this.#write!.isUnasked = true
      return work()
    }, 'none')
  }

  /**
   * For a write that waits for files or for the network between its steps. Each `write` inside it asks the workspace folder
   * again, under the same guard, and fails when another account or folder has become active meanwhile.
   */
  async writeInSteps<Result>(work: () => Promise<Result>, guard: WriteGuard = 'content'): Promise<Result> {
    const isInsideAnother = this.#operations.getStore()?.ended === false
    while (this.#hold && !isInsideAnother) await this.#hold
    this.#assertMayWrite(guard)
    const operation = { guard, userId: this.#userId, localWorkspaceId: this.#localWorkspaceId, ended: false }
    const running = this.#operations.run(operation, async () => work())
    this.#runningOperations.add(running)
    try {
      return await running
    } finally {
      operation.ended = true
      this.#runningOperations.delete(running)
    }
  }

  /** Runs the work once no write in steps is under way. Those that arrive meanwhile begin after it. */
  holdWritesInSteps(work: () => Promise<void>): Promise<void> {
    const held = Promise.allSettled([this.#hold, ...this.#runningOperations]).then(work)
    const hold = Promise.allSettled([held]).then(() => {
      if (this.#hold === hold) this.#hold = null
    })
    this.#hold = hold
    return hold.then(() => held)
  }

  /**
   * One transaction around the writes of a whole recovery. Their changes are told one by one after its commit. They queue
   * nothing for the cloud, since a recovery puts the queue's own records back.
   */
  recover(work: () => void): void {
    if (this.#heldBack) throw new Error('Workspace recovery is already running.')
    const heldBack: LocalStoreChange[] = []
    this.#heldBack = heldBack
    try {
      this.db.transaction(work)()
    } finally {
      this.#heldBack = null
    }
    for (const change of heldBack) this.#tell(change)
  }

  get isRecovering(): boolean {
    return this.#heldBack !== null
  }

  /** Inside a write the change is told after the commit, elsewhere at once. */
  emitChange(scope: LocalStoreScope, details: LocalStoreChangeDetails = {}): void {
    const change = { scope, ...details }
    if (this.#write) this.#write.changes.push(change)
    else this.#announce(change)
  }

  subscribe(listener: (change: LocalStoreChange) => void): () => void {
    this.#changeListeners.add(listener)
    return () => this.#changeListeners.delete(listener)
  }

  /** Queues the project, as it is at the end of the write, for the cloud. Does nothing outside the personal workspace. */
  enqueueProjectSync(projectId: string): void {
    this.#enqueueSync({ entityType: 'project', entityId: projectId })
  }

  /** As `enqueueProjectSync`, for a world. */
  enqueueWorldSync(worldId: string): void {
    this.#enqueueSync({ entityType: 'world', entityId: worldId })
  }

  /** As `enqueueProjectSync`, for a project or world that was in that workspace. */
  enqueueSyncDeletion(entityType: SyncRequest['entityType'], entityId: string, workspaceId: string): void {
    this.#enqueueSync({ entityType, entityId, deletedFrom: workspaceId })
  }

  #enqueueSync(request: SyncRequest): void {
    if (this.#write) this.#write.syncRequests.push(request)
    else this.write(() => this.#enqueueSync(request), 'none')
  }

  #askAndJoinWrite<Result>(write: OpenWrite, work: () => Result, guard?: WriteGuard): Result {
    this.#assertMayWrite(guard)
    write.isUnasked = false
    try {
      return this.#joinWrite(write, work)
    } finally {
      write.isUnasked = true
    }
  }

  /** What a failed part of a write announced and queued goes with its rows, when the outer write catches the failure. */
  #joinWrite<Result>(write: OpenWrite, work: () => Result): Result {
    // On a full disk SQLite may undo the whole transaction by itself. A part of it must not be kept alone.
    if (!this.db.inTransaction) throw new Error('The write was undone before it was complete.')
    const { changes, syncRequests } = write
    const [changeCount, requestCount] = [changes.length, syncRequests.length]
    try {
      return this.db.transaction(work)()
    } catch (error) {
      changes.length = changeCount
      syncRequests.length = requestCount
      throw error
    }
  }

  #assertMayWrite(guard?: WriteGuard): void {
    const stored = this.#operations.getStore()
    const operation = stored?.ended ? null : stored
    if (operation && operation.userId !== this.#userId)
      throw workspaceFailure('WORKSPACE_ACCOUNT_CHANGED', 'The active account changed during the Workspace operation.')
    if (operation && operation.localWorkspaceId !== this.#localWorkspaceId) {
      throw workspaceFailure('WORKSPACE_CONTENT_CHANGED', 'The active Workspace changed during the operation.')
    }
    this.#guards[guard ?? operation?.guard ?? 'content']()
  }

  #activate(userId: string | null, localWorkspaceId: string | null): void {
    if (userId === this.#userId && localWorkspaceId === this.#localWorkspaceId) return
    this.#userId = userId
    this.#localWorkspaceId = localWorkspaceId
    // An operation that the change breaks off has nothing to say about what the listeners write for the new account.
    this.#operations.run(null, () => {
      for (const listener of this.#accessListeners) callListener(listener)
    })
  }

  #announce(change: AnnouncedChange): void {
    const event = { ...change, occurredAt: new Date().toISOString() }
    if (this.#heldBack) this.#heldBack.push(event)
    else this.#tell(event)
  }

  #tell(change: LocalStoreChange): void {
    for (const listener of this.#changeListeners) callListener(() => listener(change))
  }
}

/** What is told has happened already: a listener that fails changes nothing of it, neither for the writer nor for the others. */
function callListener(listener: () => void): void {
  try {
    outsideDesktopExecutionScope(listener)
  } catch (error) {
    console.error('[TovanStudio][local-store] A listener failed.', error)
  }
}

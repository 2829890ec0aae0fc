/*
 * Puts one object in front of the folder mirror: nearly every method hands a single shared
 * `FolderContext` to the functions that open, scan, save and rename. The folder's state, its
 * queues and its listeners live in that context, so this class adds mainly the order of things.
 * `start` sets the context up and opens the folder, and `stop` runs a last scan before it lets go
 * of the store and the watchers. Opening and rescanning take their turn in `context.lifecycle`,
 * while ordinary scans wait until that is idle.
 */
import { mkdir } from 'node:fs/promises'
import type { CanvasSaveOptions } from '#bridge/local-store/projects'
import type {
  LocalWorkspaceState,
  WorkspaceConflictResolution,
  WorkspaceInitializationProgress,
} from '#bridge/local-store/workspace-folder'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { type JsonRecord, toRecord } from '#schema/record-reading'
import type { CanvasSaveResult, VersionedCanvasDocument } from '#schema/records/canvas-document'
import type { WorldPatch } from '#schema/records/new-world-records'
import type { LocalProject } from '#schema/records/project'
import type { WorldRecord } from '#schema/records/world'
import { conflictRecoveryRoot, readWorkspaceMarker } from './formats'
import { followReplacedCanvas, mergeCanvasDocument, saveCanvasDocument } from './edits/canvas-saves'
import { renameProject, updateWorld } from './edits/renames'
import { recycleBinHost } from './mirror/mirror-entity'
import { RecycleBin } from './recycle-bin'
import { isIsolatedElsewhere } from './repair'
import { enqueueScan } from './scanning/scan'
import { noteStoreChange } from './scanning/store-changes'
import { readStoredBaseline } from './scanning/stored-baseline'
import { resolveFolderConflict, selectRoot } from './service/folder-choice'
import { FolderContext, type FolderDeps } from './service/folder-context'
import { classifyLocalWorkspaceError, type FolderOperation } from './service/public-errors'
import { ReturnWatch } from './service/return-watch'
import { initializeSavedPath, PREPARING, startFolder, type StartOptions } from './service/start-up'
import { installWriteGate, mutateWorkspace, runContentPersistence, runInitialSynchronization } from './service/write-gate'

/** Mirrors the store's projects and worlds into the folder that the user has chosen, and takes in what is edited there. */
export class LocalWorkspaceService {
  readonly recycleBin: RecycleBin
  readonly #context: FolderContext
  readonly #returnWatch = new ReturnWatch(() => void this.rescan())
  /**
   * Set while the store is being listened to. `stop` clears it so that a later `start` can
   * subscribe again.
   */
  #unsubscribe: (() => void) | undefined

  /**
   * The callback reads `context`, which has no value until `FolderContext` has been constructed,
   * so it must not be called from within that constructor.
   */
  constructor(deps: FolderDeps) {
    const context = new FolderContext(deps, () => {
      // Nobody is to wait for more than the folder's opening. What is due by then follows at its end.
      if (!context.accountInitialization) void this.#scanWhenMounted({ onlyDue: true })
    })
    this.#context = context
    context.stateListeners.add((state) => {
      // The watch gets each state that listeners are told of, and its callback is `rescan`.
      this.#returnWatch.follow(state)
      if (state.status === 'unavailable' && !state.initializing) void this.#followIsolation()
    })
    this.recycleBin = new RecycleBin({
      ...recycleBinHost(context),
      platform: deps.platform,
      // Asked for at each call, since the user may choose another folder after the bin was made.
      getRootPath: () => context.state.rootPath,
      mutateWorkspace: (work) => mutateWorkspace(context, work),
      // The turn itself does nothing. What counts is having waited for it.
      settleDeletions: () => context.turns.run(async () => {}),
      announceChange: () => context.announceRecycleBinChange(),
    })
  }

  /** From now on the store refuses content unless a folder takes it. */
  start(options: StartOptions = {}): Promise<void> {
    const context = this.#context
    installWriteGate(context)
    // These two undo what an earlier `stop` left behind. An aborted controller can't be used
    // again, so a restart needs a new one.
    context.stopDeadline = null
    context.reading = new AbortController()
    context.userId = context.store.getAccessContext().userId
    // A second `start` without a `stop` keeps the one subscription. It is made before the folder
    // opens, so that changes in the meantime are noted too.
    this.#unsubscribe ??= context.store.subscribe((change) => noteStoreChange(context, change))
    return startFolder(context, options)
  }

  async stop(): Promise<void> {
    const context = this.#context
    // A call while stopping is already under way leaves the first deadline as it is and only
    // waits.
    if (!context.stopping) {
      context.stopDeadline = Date.now() + context.timeLimits.lastScanMs
      context.reading.abort()
      await context.turns.idle()
      await this.#scanWhenMounted()
    }
    await this.waitForCurrentScan()
    await context.turns.idle()
    // Only now, after the last scan: changes that the store reports until then are still noted.
    this.#unsubscribe?.()
    this.#unsubscribe = undefined
    this.#returnWatch.close()
    context.closeWatchers()
  }

  getState(): LocalWorkspaceState {
    return this.#context.getState()
  }

  subscribe(listener: (state: LocalWorkspaceState) => void): () => void {
    this.#context.stateListeners.add(listener)
    return () => this.#context.stateListeners.delete(listener)
  }

  /** The listener is called when a change of content is refused because no folder takes it. */
  onWriteRequired(listener: () => void): () => void {
    this.#context.writeRequiredListeners.add(listener)
    return () => this.#context.writeRequiredListeners.delete(listener)
  }

  hasActiveFolder(): boolean {
    return this.#context.hasActiveFolder()
  }

  /**
   * Here and in other methods named like an import, the bare call reaches the imported function.
   * The method itself would need `this.`, so nothing calls itself.
   */
  async selectRoot(folderPath: string): Promise<LocalWorkspaceState> {
    await selectRoot(this.#context, folderPath)
    return this.getState()
  }

  async resolveConflict(resolution: WorkspaceConflictResolution): Promise<LocalWorkspaceState> {
    await resolveFolderConflict(this.#context, resolution)
    return this.getState()
  }

  /** Shows what was backed up before the user chose between the folder's version and the studio's. */
  async revealRecoveryDirectory(): Promise<void> {
    const { store, deps, state } = this.#context
    const { resolution, rootPath } = toRecord(store.workspaces.getWorkspaceRecoveryState())
    // The backup is looked for in the workspace only if it was recorded for the folder that is
    // open now. If "/a" was recorded and "/b" is open, the store's own recovery directory is shown
    // instead.
    const isInWorkspace = resolution === 'restore_client' && state.rootPath !== null && rootPath === state.rootPath
    const folder = isInWorkspace ? conflictRecoveryRoot(state.rootPath) : store.workspaces.getWorkspaceRecoveryDirectory()
    // Does nothing to a folder that exists, and gives the platform one to open when there is none
    // yet.
    await mkdir(folder, { recursive: true })
    await deps.platform.openPath(folder)
  }

  /** A folder that could not be mounted is tried again. What fails shows in the state. */
  async rescan(): Promise<LocalWorkspaceState> {
    const context = this.#context
    await context.lifecycle.run(async () => {
      // The state is read after this wait, because a scan that is still running may change it.
      await context.scans.idle()
      const { rootPath, status, lastScanAt } = context.state
      // A conflict waits for the user's choice, and once stopping has begun, the only scan to add
      // is the one `stop` asks for.
      if (!rootPath || status === 'conflict' || context.stopping) return
      // Without a finished scan the folder counts as not mounted and is opened from the start.
      // `#scanWhenMounted` has no place here: it waits for the lifecycle to be idle, and this work
      // is part of it.
      if (lastScanAt === null) await initializeSavedPath(context, rootPath, true)
      else await enqueueScan(context, { full: true })
    })
    return this.getState()
  }

  async waitForCurrentScan(): Promise<void> {
    // The lifecycle comes first, since its work may itself enqueue scans.
    await this.#context.lifecycle.idle()
    await this.#context.scans.idle()
  }

  flushPendingChanges(): Promise<void> {
    return this.#scanWhenMounted()
  }

  /** Returns what ends it. That does nothing once another initialization has begun, which goes on. */
  beginAccountInitialization({ background = false }: { background?: boolean } = {}): () => void {
    const context = this.#context
    // Serves as a token that is compared by identity: two initializations with the same
    // `background` are still two objects.
    const initialization = { background }
    context.accountInitialization = initialization
    context.updateState({
      rootPath: context.store.workspaces.getLocalWorkspaceFolderPath(),
      // A conflict must stay one: no scan may run over it.
      ...(context.state.status !== 'conflict' && { status: 'scanning', message: null }),
      initializing: true,
      backgroundInitialization: background,
      initializationProgress: PREPARING,
    })
    return () => {
      // If A begins, then B, the end of A finds B's object here and changes nothing.
      if (context.accountInitialization !== initialization) return
      // Must be null before `pending.goOn()`: while it is set, the constructor's callback starts
      // no scan.
      context.accountInitialization = null
      context.updateState({ initializing: false, backgroundInitialization: false, initializationProgress: null })
      // With what the opening has left.
      context.pending.goOn()
    }
  }

  updateAccountInitializationProgress(initializationProgress: WorkspaceInitializationProgress): void {
    // A report that comes after the end is dropped, or the progress would show again with nothing
    // left to clear it.
    if (this.#context.accountInitialization) this.#context.updateState({ initializationProgress })
  }

  runInitialSynchronization<Result>(work: () => Promise<Result>): Promise<Result> {
    return runInitialSynchronization(this.#context, work)
  }

  runContentPersistence<Result>(work: () => Promise<Result>): Promise<Result> {
    return runContentPersistence(this.#context, work)
  }

  /** What the interface is told of a failure: an error whose whole message is a code in square brackets. */
  toPublicError(error: unknown, operation: FolderOperation): Error {
    // A code of `WORKSPACE_CONTENT_CHANGED` gives the message `[WORKSPACE_CONTENT_CHANGED]`. The
    // original error isn't attached, so its details must be logged before this if they are needed.
    return new Error(`[${classifyLocalWorkspaceError(error, operation)}]`)
  }

  renameProject(projectId: string, name: string): Promise<LocalProject> {
    return renameProject(this.#context, projectId, name)
  }

  updateWorld(worldId: string, patch: WorldPatch): Promise<WorldRecord> {
    return updateWorld(this.#context, worldId, patch)
  }

  /**
   * Names no revision and drops the result. A caller that has to know how the save went uses
   * `saveCanvasDocumentIfRevision`.
   */
  saveCanvasDocument(projectId: string, document: JsonRecord, options?: CanvasSaveOptions): void {
    saveCanvasDocument(this.#context, projectId, document, undefined, options)
  }

  saveCanvasDocumentIfRevision(projectId: string, document: JsonRecord, revision: number, options?: CanvasSaveOptions): CanvasSaveResult {
    return saveCanvasDocument(this.#context, projectId, document, revision, options)
  }

  mergeCanvasDocument(
    projectId: string,
    document: CanvasDocument,
    base: CanvasDocument | null,
    options?: CanvasSaveOptions,
  ): VersionedCanvasDocument {
    return mergeCanvasDocument(this.#context, projectId, document, base, options)
  }

  followReplacedCanvas(projectId: string, before: JsonRecord): void {
    followReplacedCanvas(this.#context, projectId, before)
  }

  /** Opens the folder again when another computer has given it ids of its own. */
  async #followIsolation(): Promise<void> {
    const context = this.#context
    await context.lifecycle.run(async () => {
      await context.scans.idle()
      const { rootPath, status } = context.state
      // Checked again, because the state that led here may have passed while this waited for its
      // turn.
      if (!rootPath || status !== 'unavailable' || context.stopping) return
      // A marker that can't be read counts as undefined and doesn't make the check fail.
      const marker = await readWorkspaceMarker(rootPath).catch(() => undefined)
      // Opening may end as unavailable again, which calls this method again. The condition keeps
      // that from going round for a folder that is unavailable for another reason.
      if (isIsolatedElsewhere(context.store, readStoredBaseline(context.store, rootPath), marker))
        await initializeSavedPath(context, rootPath, true)
    })
  }

  async #scanWhenMounted(options?: { onlyDue: boolean }): Promise<void> {
    const context = this.#context
    await context.lifecycle.idle()
    // Looked at after the wait, so that an opening under way counts as finished. A folder that was
    // never scanned through is left to `rescan`.
    if (context.state.lastScanAt !== null) await enqueueScan(context, options)
  }
}

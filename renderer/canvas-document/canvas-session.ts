import type { CanvasSaveOptions } from '#bridge/local-store/projects'
import { type CanvasDocument, type CanvasViewport, createEmptyDocument } from '#schema/canvas/canvas-document'
import {
  type CanvasCommitKind,
  type CanvasHistoryCommit,
  ignoredCanvasHistoryCommit,
  replacingCanvasCommit,
} from '#schema/canvas/canvas-history-commit'
import {
  forgetOldReplacements,
  listExchangedWork,
  listWorkReplacements,
  type WorkReplacement,
} from '#interface-rules/canvas/work-replacements'
import { readStoryboardsAhead } from '#interface-rules/canvas/read-ahead'
import type { CanvasHistoryState } from '#interface-rules/canvas/canvas-history-manager'
import { type CanvasSnapshot, mergeIncomingSnapshot } from '#schema/canvas/canvas-snapshot'
import { isValidCanvasViewport, normalizeCanvasViewport } from '#interface-rules/canvas/canvas-viewport'
import { isEqual } from '#schema/is-equal'
import { readCanvasDocument } from '#schema/canvas/read-canvas-document'
import { mergeCanvasDocuments } from '#schema/canvas/merge-canvas-documents'
import { getProjectHistorySession, type ProjectHistorySession } from '#interface-rules/canvas/project-history'
import { hasCanvasProjectContentChanged } from '#schema/records/canvas-document'
import type { CanvasAdapter } from './canvas-adapter'
import { CanvasSaver } from './canvas-saver'
import { takeNewReplacements, takeUntoldReplacements } from './offered-replacements'
import { isProjectGone, isSaveRefused } from './save-refusal'
import { touchDocument } from './touch-document'
import { registerUpdatePreparationHandler } from './update-preparation'

/** What the session needs of the editor that shows it. */
export interface CanvasView {
  /** What it shows until the canvas is loaded. */
  readonly document: CanvasDocument
  /** What `canWait` is drawn a moment later, together with all that has come by then. */
  show(snapshot: CanvasSnapshot, options?: { canWait: boolean }): void
  readProjectName(): string
  /** Brings what depends on other nodes or on the world in step with them. The same document when nothing changes. */
  synchronize(document: CanvasDocument, before: CanvasDocument): CanvasDocument
  /** Repairs a stored document, and brings it in step. */
  normalize(document: CanvasDocument): CanvasDocument
  canWrite(): boolean
  /** Tells the user why when it answers false. */
  requestWrite(): boolean
  onSaveFailed(error: unknown): void
  /** The first save after failures. */
  onSaveRecovered(): void
  /** The window stays open this once, and loses them when it is closed again. */
  onClosingUnsaved(): void
  onStored(options: CanvasSaveOptions): void
  /** Undo brings back what was in these nodes. An agent has told of it in its own place, and the store tells of other devices. */
  onReplaced(by: 'folder' | 'package', windowIds: readonly string[]): void
  /** By a package, while it was closed. Undo brings it back whole. */
  onCanvasReplaced(): void
}

export interface CanvasSessionState {
  status: 'loading' | 'ready' | 'failed'
  loadError: unknown
  history: CanvasHistoryState
}

/** They come with looking at a node, and leave the project at its place in the list. */
const NO_EDITS: ReadonlySet<CanvasCommitKind> = new Set(['system.correction', 'selection.bring-to-front', 'selection.group-bring-to-front'])

/** Between the last attempts to save before the program ends: another program may hold the store for a moment. */
const LAST_PAUSES_MS = [100, 400, 1000, undefined]

const sessions = new Map<string, CanvasSession>()

/** The one that was left with edits which aren't stored yet, or a new one. */
export function openCanvasSession(projectId: string, adapter: CanvasAdapter): CanvasSession {
  const left = sessions.get(projectId)
  return left?.hasUnsavedEdits ? left : new CanvasSession(projectId, adapter)
}

/**
 * The open canvas of a project. It outlives its editor until the last edit is stored, so that leaving a canvas loses nothing,
 * even while the store fails or the workspace folder takes no changes.
 */
export class CanvasSession {
  readonly #projectId: string
  readonly #adapter: CanvasAdapter
  readonly #saver: CanvasSaver
  readonly #history: ProjectHistorySession
  readonly #listeners = new Set<() => void>()
  /** What is shown before the canvas is loaded. Edits of it are carried over. */
  #placeholder = createEmptyDocument('solo')
  #snapshot: CanvasSnapshot = { document: this.#placeholder, presence: [] }
  #state: CanvasSessionState
  #view: CanvasView | undefined
  #isShown = false
  #isProjectGone = false
  #isLossTold = false
  #loading: Promise<void> | undefined
  #stop: (() => void) | undefined

  constructor(projectId: string, adapter: CanvasAdapter) {
    this.#projectId = projectId
    this.#adapter = adapter
    this.#history = getProjectHistorySession(projectId)
    this.#state = { status: 'loading', loadError: undefined, history: this.#history.manager.getState() }
    this.#saver = new CanvasSaver({
      save: (options) => this.#store(options, (...edits) => adapter.save(...edits)),
      saveLast: (options) => this.#store(options, (...edits) => adapter.saveLast(...edits)),
      canWrite: () => this.#canWrite(),
      onFailed: (error) => this.#tellFailure(error),
      onRecovered: () => {
        this.#isLossTold = false
        this.#view?.onSaveRecovered()
      },
      onIdle: () => this.#stopWhenDone(),
    })
  }

  get hasUnsavedEdits(): boolean {
    return this.#saver.hasUnsavedEdits || (this.#state.status !== 'ready' && this.#isPlaceholderEdited)
  }

  /** The latest one that was committed. */
  get document(): CanvasDocument {
    return this.#snapshot.document
  }

  readonly getState = (): CanvasSessionState => this.#state

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  /** Shows the canvas in an editor until the returned function is called. */
  attach(view: CanvasView): () => void {
    this.#view = view
    this.#isShown = true
    this.#isProjectGone = false
    if (this.#state.status !== 'ready' && !this.#isPlaceholderEdited) {
      this.#placeholder = view.document
      this.#snapshot = { ...this.#snapshot, document: view.document }
    }
    sessions.set(this.#projectId, this)
    this.#start()
    if (this.#state.status === 'ready') view.show(this.#snapshot)
    else void this.load()
    return () => {
      this.#isShown = false
      this.#saveBeforeLeaving()
      // React may attach it again at once.
      queueMicrotask(() => this.#stopWhenDone())
    }
  }

  /** Also after a failure. */
  load(): Promise<void> {
    this.#loading ??= this.#load().finally(() => {
      this.#loading = undefined
      this.#stopWhenDone()
    })
    return this.#loading
  }

  /** False when the user may not edit now; then nothing has changed. */
  saveDocument(
    next: CanvasDocument,
    commit: CanvasHistoryCommit = ignoredCanvasHistoryCommit('system.unspecified'),
    { updateProjectModifiedAt = !NO_EDITS.has(commit.kind) }: CanvasSaveOptions = {},
  ): boolean {
    const view = this.#view
    if (!view || this.#state.status === 'failed' || (commit.source === 'user' && !view.requestWrite())) return false
    const base = this.#snapshot.document
    const document = touchDocument({
      ...view.synchronize(next, base),
      title: view.readProjectName(),
      viewport: isValidCanvasViewport(next.viewport) ? next.viewport : normalizeCanvasViewport(next.viewport, base.viewport),
    })
    this.#history.manager.record(base, document, commit)
    this.#change({ history: this.#history.manager.getState() })
    const changesContent = updateProjectModifiedAt && hasCanvasProjectContentChanged(base, document)
    this.#commit(document, { changesContent }, { canWait: commit.kind === 'generation.progress' })
    return true
  }

  updateViewport(next: CanvasViewport): void {
    const { document } = this.#snapshot
    const viewport = normalizeCanvasViewport(next, document.viewport)
    if (this.#state.status === 'ready' && !isEqual(viewport, document.viewport))
      this.#commit(touchDocument({ ...document, viewport }), { changesContent: false, canWait: true })
  }

  /** On the screen of a node, only what was done there. Answers the nodes that it took away with results which no step holds. */
  undo(screen?: string): readonly string[] {
    return this.#step('undo', screen) ? this.#history.manager.takenWithResults : []
  }

  redo(screen?: string): void {
    this.#step('redo', screen)
  }

  /** The workspace folder takes changes again. */
  resume(): void {
    this.#saver.resume()
  }

  /** Resolves when everything that was committed before is stored. */
  async flush(): Promise<void> {
    await this.#loading
    if (!this.#canWrite()) {
      this.#view?.requestWrite()
      throw new Error('WORKSPACE_WRITE_REQUIRED')
    }
    try {
      await this.#saver.flush()
    } catch (error) {
      if (isSaveRefused(error)) {
        this.#view?.requestWrite()
        throw error
      }
      await this.#saver.flush()
    }
  }

  get #isPlaceholderEdited(): boolean {
    return this.#snapshot.document !== this.#placeholder
  }

  #step(direction: 'undo' | 'redo', screen: string | undefined): boolean {
    const { manager } = this.#history
    const { canUndo, canRedo } = manager.getState()
    if (!(direction === 'undo' ? canUndo : canRedo) || this.#state.status === 'failed' || !this.#view?.requestWrite()) return false
    const document = manager[direction](this.#snapshot.document, screen)
    return document !== undefined && this.saveDocument(document, ignoredCanvasHistoryCommit(`history.${direction}`))
  }

  async #load(): Promise<void> {
    this.#change({ status: 'loading', loadError: undefined })
    try {
      const { document } = await this.#adapter.load()
      await readStoryboardsAhead(document, createRests())
      // As it is by now: others may have written meanwhile.
      const snapshot = await this.#adapter.load()
      if (this.#view && (this.#isShown || this.hasUnsavedEdits)) this.#open(snapshot, this.#view)
    } catch (loadError) {
      console.error('[TovanStudio][canvas-persistence] load failed', loadError)
      this.#change({ status: 'failed', loadError })
    }
  }

  #open({ document: loaded, presence }: CanvasSnapshot, view: CanvasView): void {
    const isEdited = this.#isPlaceholderEdited
    const merged = isEdited ? mergeCanvasDocuments(this.#placeholder, loaded, this.#snapshot.document) : loaded
    const read = { ...merged, title: merged.title || view.readProjectName() }
    const normalized = view.normalize(forgetOldReplacements(read))
    const isRepaired = !isEqual(normalized, read)
    const document = isRepaired ? touchDocument(normalized) : read

    if (this.#history.documentId !== undefined && this.#history.documentId !== document.id) {
      this.#history.manager.clear()
      this.#history.recordedStates.clear()
    }
    this.#history.documentId = document.id
    this.#adapter.stage?.(document)
    this.#change({ status: 'ready', history: this.#history.manager.getState() })
    this.#show({ document, presence })
    this.#recordReplacements()
    this.#recordReplacedCanvas(view)
    if (isEdited || isRepaired) this.#saver.schedule({ changesContent: isEdited })
  }

  #commit(document: CanvasDocument, change: Parameters<CanvasSaver['schedule']>[0], drawing?: { canWait: boolean }): void {
    this.#start()
    this.#show({ ...this.#snapshot, document }, drawing)
    // Edits of the placeholder are carried over when the canvas is loaded.
    if (this.#state.status !== 'ready') return
    this.#adapter.stage?.(document)
    this.#saver.schedule(change)
  }

  async #store(options: CanvasSaveOptions, save: CanvasAdapter['save']): Promise<void> {
    await save(this.#snapshot.document, options)
    this.#view?.onStored(options)
  }

  /** An adapter that is told of every edit has merged them; of the others the newer document counts. */
  #take(incoming: CanvasSnapshot): void {
    if (this.#state.status !== 'ready') return
    const known = this.#snapshot.document
    this.#show(this.#adapter.stage ? incoming : mergeIncomingSnapshot(this.#snapshot, incoming))
    this.#recordReplacements(known)
  }

  /** Where an outsider has replaced the user's work, that is an undo step of the user's, also when it was done while the canvas was closed. */
  #recordReplacements(known?: CanvasDocument): void {
    const { document } = this.#snapshot
    const { manager, recordedStates, replaced } = this.#history
    const found = document === known ? [] : listWorkReplacements(document, known)
    const isUnknown = ({ states, by }: WorkReplacement) => by !== replaced?.by && !states.every((state) => recordedStates.has(state))
    const replacements = known ? found : takeNewReplacements(this.#projectId, found).filter(isUnknown)
    for (const { before, commit } of replacements) manager.record(before, document, commit)
    for (const state of found.flatMap(({ states }) => states)) recordedStates.add(state)
    if (replacements.length > 0) this.#change({ history: manager.getState() })
    for (const { by, before } of takeUntoldReplacements(this.#projectId, replacements.filter(isOfFiles)))
      this.#view?.onReplaced(by, listExchangedWork(before, document))
  }

  /** One step brings back all of it, with the nodes that are gone. */
  #recordReplacedCanvas(view: CanvasView): void {
    const { manager, replaced } = this.#history
    const { document } = this.#snapshot
    this.#history.replaced = undefined
    const before = replaced && readCanvasDocument(replaced.document, document.mode)
    if (!before) return
    const { undoCount } = manager.getState()
    manager.record(view.normalize(before), document, replacingCanvasCommit('canvas.replace'))
    const history = manager.getState()
    this.#change({ history })
    if (history.undoCount !== undoCount) view.onCanvasReplaced()
  }

  #show(snapshot: CanvasSnapshot, drawing?: { canWait: boolean }): void {
    if (snapshot === this.#snapshot) return
    this.#snapshot = snapshot
    if (this.#isShown) this.#view?.show(snapshot, drawing)
  }

  #canWrite(): boolean {
    return this.#view?.canWrite() ?? true
  }

  #saveBeforeLeaving(): void {
    if (this.#canWrite()) this.#saver.flush().catch(() => {})
  }

  #tellFailure(error: unknown): void {
    this.#isProjectGone = isProjectGone(error)
    if (this.#isShown || !this.#isProjectGone) this.#view?.onSaveFailed(error)
  }

  #start(): void {
    if (this.#stop) return
    if (!sessions.has(this.#projectId)) sessions.set(this.#projectId, this)
    const leave = (event: Event) => this.#leave(event)
    addEventListener('beforeunload', leave)
    const stopListening = this.#adapter.subscribe((snapshot) => this.#take(snapshot))
    const stopPreparing = registerUpdatePreparationHandler(() => this.#finish())
    this.#stop = () => {
      removeEventListener('beforeunload', leave)
      stopListening()
      stopPreparing()
    }
  }

  /** The browser's own event may come with its own question; the program's window asks with one of the program. */
  #leave(event: Event): void {
    this.#saver.leave()
    if (!this.#saver.isFailing || this.#isProjectGone || (this.#isLossTold && !event.isTrusted)) return
    event.preventDefault()
    if (event.isTrusted) return
    this.#isLossTold = true
    this.#view?.onClosingUnsaved()
  }

  /** Edits of a project that is gone wait for its return: it may belong to an account that has signed out. */
  #stopWhenDone(): void {
    if (this.#isShown || (this.hasUnsavedEdits && !this.#isProjectGone)) return
    this.#stop?.()
    this.#stop = undefined
    if (!this.hasUnsavedEdits && sessions.get(this.#projectId) === this) sessions.delete(this.#projectId)
  }

  /** Before the page goes. What the folder refuses can't be kept, and must not keep the program from ending. */
  async #finish(): Promise<void> {
    await this.#loading
    for (const pause of LAST_PAUSES_MS) {
      try {
        return await this.#saver.flush()
      } catch (error) {
        if (isSaveRefused(error)) return
        if (pause === undefined) throw error
        await new Promise((resolve) => setTimeout(resolve, pause))
      }
    }
  }

  #change(change: Partial<CanvasSessionState>): void {
    const state = { ...this.#state, ...change }
    if (isEqual(state, this.#state)) return
    this.#state = state
    for (const listener of this.#listeners) listener()
  }
}

const isOfFiles = (replacement: WorkReplacement): replacement is WorkReplacement & { by: 'folder' | 'package' } =>
  replacement.by === 'folder' || replacement.by === 'package'

/** Lets the page do what else is due after each twentieth of a second of work. */
function createRests(): () => Promise<void> | undefined {
  let workingSince = performance.now()
  return () => {
    if (performance.now() - workingSince < 50) return undefined
    return new Promise((resolve) => {
      setTimeout(() => {
        workingSince = performance.now()
        resolve()
      })
    })
  }
}

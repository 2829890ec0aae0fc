import type { LocalWorkspaceState, WorkspaceConflictResolution } from '#bridge/local-store/workspace-folder'
import { failureMessage } from '#schema/generation/technical-message'
import type { LocalStore } from '../local-store'

export type FolderStore = Pick<
  LocalStore,
  | 'getLocalWorkspaceFolder'
  | 'chooseLocalWorkspaceFolder'
  | 'rescanLocalWorkspaceFolder'
  | 'resolveLocalWorkspaceConflict'
  | 'onLocalWorkspaceFolderDidChange'
> &
  Partial<Pick<LocalStore, 'onWorkspaceWriteRequired'>>

export interface WorkspaceFolderView {
  /** Null until it is known, and for good where no folder mirrors the content: then everything can be edited. */
  state: LocalWorkspaceState | null
  initialized: boolean
  /** A folder is being chosen or scanned, or a conflict resolved. */
  busy: boolean
  /** The user is asked to choose a folder. */
  choosePromptOpen: boolean
  conflictOpen: boolean
  /** A new one for every refused write that a notice answers. */
  refusal: { notice: 'working' | 'failed' } | null
}

export interface WorkspaceFolderActions {
  /** To be asked before content is changed. When it answers false, the user has been told why, and the change must not begin. */
  requestWrite: () => boolean
  /** For what was refused because there is no folder yet: it goes on once the user has chosen one in answer to that. */
  goOnWithFolder: (work: () => void) => void
  /** Null when the user cancels. */
  chooseFolder: () => Promise<LocalWorkspaceState | null>
  rescanFolder: () => Promise<LocalWorkspaceState>
  resolveConflict: (resolution: WorkspaceConflictResolution) => Promise<LocalWorkspaceState>
}

/** The write gate. Without a state there is no folder that could refuse anything. */
export function takesChanges({ state, initialized }: Pick<WorkspaceFolderView, 'state' | 'initialized'>): boolean {
  return state ? state.writable && !state.initializing && state.status !== 'conflict' : initialized
}

/** The page's copy of the workspace folder's state, and what the user is asked about it. */
export class WorkspaceFolderSession {
  readonly actions: WorkspaceFolderActions
  readonly #store: FolderStore | undefined
  readonly #listeners = new Set<() => void>()
  #waitingWork: (() => void) | undefined
  #view: WorkspaceFolderView = {
    state: null,
    initialized: false,
    busy: false,
    choosePromptOpen: false,
    conflictOpen: false,
    refusal: null,
  }

  constructor(store: FolderStore | undefined) {
    this.#store = store
    this.actions = {
      requestWrite: () => this.#requestWrite(),
      goOnWithFolder: (work) => {
        if (this.#view.state?.status === 'not_configured') this.#waitingWork = work
      },
      chooseFolder: () => this.#operate((folder) => folder.chooseLocalWorkspaceFolder()).then((state) => this.#showConflict(state)),
      rescanFolder: () => this.#operate((folder) => folder.rescanLocalWorkspaceFolder()).then((state) => this.#showConflict(state)),
      resolveConflict: (resolution) => this.#operate((folder) => folder.resolveLocalWorkspaceConflict(resolution)),
    }
  }

  readonly getView = (): WorkspaceFolderView => this.#view

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  /** Follows the main process until the returned function is called. */
  start(): () => void {
    const store = this.#store
    if (!store) {
      this.#show({ initialized: true })
      return () => {}
    }
    // Whatever comes first from the main process is newer than the answer to the question, and so it is after the end.
    let answerCounts = true
    const stopListening = [
      store.onLocalWorkspaceFolderDidChange((state) => {
        answerCounts = false
        this.#take(state)
      }),
      store.onWorkspaceWriteRequired?.(() => this.#explainRefusal()),
    ]
    store.getLocalWorkspaceFolder().then(
      (state) => answerCounts && this.#take(state),
      (error) => answerCounts && this.#take(unreadableFolder(error)),
    )
    return () => {
      answerCounts = false
      for (const stop of stopListening) stop?.()
    }
  }

  closeChoosePrompt() {
    this.#waitingWork = undefined
    this.#show({ choosePromptOpen: false })
  }

  closeConflict() {
    this.#show({ conflictOpen: false })
  }

  #requestWrite(): boolean {
    const allowed = takesChanges(this.#view)
    if (!allowed) this.#explainRefusal()
    return allowed
  }

  #explainRefusal() {
    const { state, busy } = this.#view
    if (!state || state.initializing || busy || state.status === 'scanning') this.#show({ refusal: { notice: 'working' } })
    else if (state.status === 'not_configured') this.#show({ choosePromptOpen: true })
    else if (state.status === 'conflict') this.#show({ conflictOpen: true })
    else if (state.status !== 'unavailable') this.#show({ refusal: { notice: 'failed' } })
  }

  async #operate<Result extends LocalWorkspaceState | null>(operation: (store: FolderStore) => Promise<Result>): Promise<Result> {
    if (!this.#store) throw new Error('Local Workspace API is unavailable.')
    this.#show({ busy: true })
    try {
      const state = await operation(this.#store)
      if (state) this.#take(state)
      return state
    } finally {
      this.#show({ busy: false })
    }
  }

  /** Also one that the user has put aside before. */
  #showConflict<State extends LocalWorkspaceState | null>(state: State): State {
    if (state) this.#show({ conflictOpen: state.status === 'conflict' })
    return state
  }

  #take(state: LocalWorkspaceState) {
    const { state: before, choosePromptOpen, conflictOpen } = this.#view
    const isSame = before?.status === state.status && before.rootPath === state.rootPath && before.workspaceId === state.workspaceId
    this.#show({
      state,
      initialized: true,
      conflictOpen: isSame ? conflictOpen : state.status === 'conflict',
      choosePromptOpen: choosePromptOpen && !state.initializing && state.status === 'not_configured',
    })
    const work = this.#waitingWork
    if (takesChanges(this.#view) || state.status === 'conflict' || state.status === 'error') this.#waitingWork = undefined
    if (takesChanges(this.#view)) work?.()
  }

  #show(change: Partial<WorkspaceFolderView>) {
    this.#view = { ...this.#view, ...change }
    for (const listener of this.#listeners) listener()
  }
}

function unreadableFolder(error: unknown): LocalWorkspaceState {
  return {
    rootPath: null,
    workspaceId: null,
    status: 'error',
    initializing: false,
    initializationProgress: null,
    projectCount: 0,
    worldCount: 0,
    lastScanAt: null,
    conflict: null,
    writable: false,
    legacyBrowse: false,
    message: failureMessage(error),
    recoveryDirectory: '',
  }
}

import type { TovanApi } from '#bridge/contract'
import type { DesktopUpdateState, UpdateCode } from '#bridge/updates'
import { mayLeave } from '../../foundation/use-before-leaving'
import type { DesktopUpdate } from '../../library/desktop-update/desktop-update-context'

type Updates = Omit<TovanApi['updates'], 'onPrepareInstall'>
type Action = 'check' | 'download' | 'install'

const UNKNOWN_FAILURE = 'desktopUpdate.errors.UPDATE_UNKNOWN'

/** After these, what was found can't be trusted any more. */
const requiresFreshCheck: ReadonlySet<UpdateCode | null> = new Set<UpdateCode>([
  'UPDATE_CHECK_FAILED',
  'UPDATE_MANIFEST_INVALID',
  'UPDATE_MANIFEST_SIGNATURE_INVALID',
  'UPDATE_VERSION_REVOKED',
  'UPDATE_INSTALL_VERSION_MISMATCH',
])

export const isReadyToInstall = (state: DesktopUpdateState | null) => state?.status === 'downloaded' || state?.status === 'install-blocked'

/** Mirrors the update state of the main process, and runs one action on it at a time. */
export class DesktopUpdateSession {
  readonly #updates: Updates | undefined
  readonly #listeners = new Set<() => void>()
  #running: Action | null = null
  #view: DesktopUpdate = {
    state: null,
    actionError: null,
    checking: false,
    busy: false,
    check: () => this.#run('check', async (updates) => this.#take(await updates.check())),
    download: () => this.#run('download', (updates) => this.#download(updates)),
    install: () => this.#run('install', (updates) => this.#install(updates)),
    // It interrupts the running download, so it can't wait for its turn.
    cancelDownload: async () => {
      await this.#updates?.cancelDownload().then(
        (state) => this.#take(state),
        () => this.#show({ actionError: UNKNOWN_FAILURE }),
      )
    },
    openInstaller: async () => {
      this.#show({ actionError: null })
      await this.#updates?.openInstallerManually().catch(() => this.#show({ actionError: 'desktopUpdate.dialog.manualInstallerError' }))
    },
  }

  constructor(updates: Updates | undefined) {
    this.#updates = updates
  }

  readonly getView = (): DesktopUpdate => this.#view

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  /** Returns the way to stop. */
  start(): () => void {
    // A push is newer than the first answer, whichever arrives first.
    let wantsFirstAnswer = true
    const unsubscribe = this.#updates?.onStateChanged((state) => {
      wantsFirstAnswer = false
      this.#show({ state, actionError: null })
    })
    this.#updates?.getState().then(
      (state) => wantsFirstAnswer && this.#take(state),
      () => wantsFirstAnswer && this.#show({ actionError: UNKNOWN_FAILURE }),
    )
    return () => {
      wantsFirstAnswer = false
      unsubscribe?.()
    }
  }

  async #download(updates: Updates) {
    const { state } = this.#view
    if (!state || (state.status === 'error' && requiresFreshCheck.has(state.errorCode))) {
      if (this.#take(await updates.check()).status !== 'available') return
    } else if (!['available', 'download-cancelled', 'error'].includes(state.status)) return
    this.#take(await updates.download())
  }

  /** The version may have been withdrawn or replaced since it was downloaded. */
  async #install(updates: Updates) {
    const requested = this.#view.state
    if (!isReadyToInstall(requested)) return
    const { status, errorCode, availableVersion } = this.#take(await updates.check())
    const isWanted = status === 'downloaded' && !errorCode && availableVersion === requested?.availableVersion
    if (isWanted && mayLeave()) this.#take(await updates.install())
  }

  async #run(action: Action, work: (updates: Updates) => Promise<unknown>): Promise<void> {
    if (this.#running || !this.#updates) return
    this.#running = action
    this.#show({ actionError: null })
    const outcome = await work(this.#updates).then(
      () => ({}),
      () => ({ actionError: UNKNOWN_FAILURE }) as const,
    )
    this.#running = null
    this.#show(outcome)
  }

  #take(state: DesktopUpdateState): DesktopUpdateState {
    this.#show({ state })
    return state
  }

  #show(change: Partial<Pick<DesktopUpdate, 'state' | 'actionError'>>) {
    const view = { ...this.#view, ...change }
    this.#view = { ...view, busy: this.#running !== null, checking: this.#running === 'check' || view.state?.status === 'checking' }
    for (const listener of this.#listeners) listener()
  }
}

import { setTimeout as sleep } from 'node:timers/promises'
import type { AppInfo } from '../platform/app-life'
import { PAGE_SCRIPT_FAILED, type ScriptBridge } from '../platform/bridge'
import { BrowserError } from '../platform/browser/browser-error'
import type { AppWindow } from '../platform/windows/app-window'
import type { AppWindows } from '../platform/windows/app-windows'
import { holdClosing } from '../platform/windows/hold-closing'
import type { RuntimeDiagnostics, StartupDiagnostics } from './logs'
import { startupPageHtml } from './startup-page'
import { WINDOW_LOOK } from './window-look'

interface Deps {
  info: Pick<AppInfo, 'locale'>
  windows: Pick<AppWindows, 'open'>
  bridge: Pick<ScriptBridge, 'openWindow'>
  /** Address of the interface's page. */
  interfaceUrl: string
  logs: { startup: Pick<StartupDiagnostics, 'info' | 'warn' | 'error' | 'logPath'>; runtime: Pick<RuntimeDiagnostics, 'warn'> }
  /** Where the interface comes from, for the log. */
  loadMode: 'development-url' | 'packaged-file'
  /** Runs after each load of the interface. When it fails, the load has failed. */
  afterLoad?: (window: AppWindow, outcome: StartupOutcome) => Promise<void>
  /** Runs when the user closes the window, which goes after it. */
  beforeClose: (window: AppWindow) => Promise<unknown>
  /** There is no window that could show why the program can't go on. */
  endWithoutWindow: (failure: unknown) => Promise<void>
}

export type StartupOutcome = 'ready' | 'database-recovery'

/** Most starts are through before the start-up page could be read. It would only flicker. */
const START_UP_PAGE_AFTER_MS = 250
/** A browser that is lost more often than this within a minute is broken, and starting it again won't help. */
const MOST_LOSSES = 3
/** Requests to which "not found" is an ordinary answer. The browser calls it an error, which would crowd real ones out of a report. */
const EXPECTED_MISS = /[?&]cacheOnly=1|\/favicon\.ico$/

type State = 'booting' | StartupOutcome | 'failed'

/**
 * The one window in which the interface runs, or which tells why start-up failed. Until either is known it is empty for a moment,
 * and then shows the start-up page.
 */
export class MainWindow {
  readonly #deps: Deps
  #state: State = 'booting'
  /** What the last window has been filled with. */
  #shown: State | undefined
  #endBooting = () => {}
  readonly #booted = new Promise<void>((resolve) => (this.#endBooting = resolve))
  #failure: unknown
  #window: AppWindow | undefined
  #opening: Promise<AppWindow> | undefined
  #letGo = () => {}
  #losses: number[] = []

  constructor(deps: Deps) {
    this.#deps = deps
  }

  /** Undefined when it isn't open, also for those who hear of its end first: it can't be asked for anything any more. */
  get current() {
    return this.#window?.destroyed ? undefined : this.#window
  }

  /** The open window, or a new one with what the program has to show by now. */
  async open(): Promise<AppWindow> {
    if (this.#window && !this.#opening) return this.#window
    this.#opening ??= this.#create().finally(() => {
      this.#opening = undefined
    })
    return this.#opening
  }

  /** What the user gets who starts the program again. Never rejects. */
  async bringForward(): Promise<void> {
    try {
      const window = await this.open()
      await window.show()
    } catch (error) {
      await this.showFailure(error)
    }
  }

  /** From now on the window shows the interface, unless it already tells why there is none. */
  async showInterface(outcome: StartupOutcome): Promise<void> {
    if (this.#state === 'failed') return
    this.#state = outcome
    await this.#showState()
  }

  /** Shows why start-up has ended. Never rejects. */
  async showFailure(failure: unknown): Promise<void> {
    this.#state = 'failed'
    this.#failure = failure
    this.#deps.logs.startup.error('startup-failed', failure)
    try {
      // Another try with a browser that doesn't come up would only put off the news.
      if (failure instanceof BrowserError && failure.code === 'start') throw failure
      const window = await this.#showState()
      await window.show()
    } catch (error) {
      this.#deps.logs.startup.error('startup-failure-page-failed', error)
      await this.#deps.endWithoutWindow(failure)
    }
  }

  /** Opens the window again when the browser process was lost. */
  recover(): void {
    this.#deps.logs.startup.warn('window-lost')
    const now = performance.now()
    this.#losses = [...this.#losses.filter((time) => time > now - 60_000), now]
    if (this.#losses.length > MOST_LOSSES) {
      void this.#deps.endWithoutWindow(new Error('The browser that draws the window has ended again and again.'))
      return
    }
    this.#window = undefined
    void this.bringForward()
  }

  async #create(): Promise<AppWindow> {
    const { bridge, windows, interfaceUrl } = this.#deps
    // Where the data is ready first, the window begins with the interface.
    const firstPage = () => (this.#state === 'ready' || this.#state === 'database-recovery' ? interfaceUrl : undefined)
    const window = await bridge.openWindow((pageScript) => windows.open({ ...WINDOW_LOOK, pageScript, firstPage }))
    this.#installDiagnostics(window)
    this.#window = window
    window.on('closed', () => {
      if (this.#window === window) this.#window = undefined
    })
    await Promise.race([this.#booted, sleep(START_UP_PAGE_AFTER_MS)])
    await this.#fill(window)
    return window
  }

  async #showState(): Promise<AppWindow> {
    this.#endBooting()
    const window = await this.open()
    if (this.#shown !== this.#state) await this.#fill(window)
    return window
  }

  async #fill(window: AppWindow): Promise<void> {
    const state = this.#state
    if (state === 'booting') await window.fill(startupPageHtml({ locale: this.#deps.info.locale }))
    else if (state === 'failed') await this.#loadFailure(window)
    else await this.#loadRenderer(window, state)
    this.#shown = state
  }

  async #loadRenderer(window: AppWindow, outcome: StartupOutcome): Promise<void> {
    const { interfaceUrl, loadMode, afterLoad, beforeClose } = this.#deps
    const { startup } = this.#deps.logs
    startup.info('renderer-load-start', { mode: loadMode })
    await window.loadUrl(interfaceUrl)
    await window.clearHistory()
    this.#letGo = await holdClosing(window, () => beforeClose(window))
    startup.info('renderer-load-complete')
    await afterLoad?.(window, outcome)
  }

  async #loadFailure(window: AppWindow): Promise<void> {
    const logPath = this.#deps.logs.startup.logPath
    this.#letGo()
    await window.loadHtml(startupPageHtml({ locale: this.#deps.info.locale, failure: { error: this.#failure, logPath } }))
  }

  #installDiagnostics(window: AppWindow): void {
    const { logs } = this.#deps
    window.on('load-failed', ({ url, errorCode, isMainFrame }) =>
      logs.startup.error('renderer-load-failed', new Error(errorCode), { errorCode, isMainFrame, validatedURL: url }),
    )
    window.on('page-gone', ({ reason, exitCode }) => logs.startup.error('renderer-process-gone', new Error(reason), { exitCode, reason }))
    window.on('console-message', ({ level, ...told }) => {
      if (told.message.startsWith(PAGE_SCRIPT_FAILED)) logs.startup.error('bridge-script-failed', new Error(told.message))
      // "level" is the entry's own field, by which reports find warnings.
      if (level >= 2 && !EXPECTED_MISS.test(told.sourceId)) logs.runtime.warn('renderer-console', { ...told, consoleLevel: level })
    })
    window.on('unresponsive', () => logs.startup.warn('window-unresponsive'))
    window.on('ready-to-show', () => logs.startup.info('window-ready-to-show'))
  }
}

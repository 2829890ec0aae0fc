import { spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { EventEmitter } from 'node:events'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { BrowserSwitches } from '../browser/browser-switches'
import { findBrowser } from '../browser/find-browser'
import type { AppWindow, AppWindowOptions } from './app-window'
import { joinToParent } from './child-window'
import { reloadAfterCrash } from './crash-recovery'
import { interfaceRules, type OwnAddresses, type WebPageRules, webPageRules, workerRules } from './page-rules'
import { WindowBrowser, type WindowBrowserOptions } from './window-browser'

export interface AppWindowsOptions extends Omit<BrowserSwitches, 'profileFolder'> {
  /** What the browser keeps for the interface from one start to the next. */
  profileFolder: string
  own: OwnAddresses
  /** The browser to use instead of the one that is found. */
  program?: string
}

interface Events {
  /** A window came to the front. */
  focus: [window: AppWindow]
  /** The interface's browser crashed or was killed. Its windows close next; one that is opened in this event takes their place. */
  lost: []
  /** No window is left on the screen. */
  'all-closed': []
}

const REACH_NOBODY = 'MAP * ~NOTFOUND, EXCLUDE 127.0.0.1'
/** In bytes. It holds the interface's code and whatever media fits in beside it. */
const CACHE_SIZE = 128 * 1024 ** 2

/** All windows of the program. */
export class AppWindows {
  readonly #options: AppWindowsOptions
  readonly #events = new EventEmitter<Events>().setMaxListeners(0)
  readonly #browsers = new Set<WindowBrowser>()
  readonly #onScreen = new Set<AppWindow>()
  #interface: WindowBrowser | undefined
  #leftovers: Promise<void> | undefined
  #opening = 0
  #onStart = () => {}

  constructor(options: AppWindowsOptions) {
    this.#options = options
  }

  on<Name extends keyof Events>(event: Name, listener: (...details: Events[Name]) => void): () => void {
    this.#events.on(event, listener as never)
    return () => void this.#events.off(event, listener as never)
  }

  /** The windows on the screen, the oldest first. */
  all(): AppWindow[] {
    return [...this.#onScreen]
  }

  /**
   * Starts the interface's browser before anything is there for its window, which `open` then takes. Resolves when it is on its way:
   * that is long before there is a window. Where it can't start, `open` tells why.
   */
  async startAhead(look: Pick<AppWindowOptions, 'width' | 'height' | 'title' | 'backgroundColor'>): Promise<void> {
    const isOnItsWay = new Promise<void>((resolve) => (this.#onStart = resolve))
    try {
      await Promise.race([isOnItsWay, this.#interfaceBrowser().startAhead(look)])
    } catch {
      // No browser is installed.
    }
  }

  /** Opens a window for the interface. It can show nothing else. */
  async open(options: AppWindowOptions): Promise<AppWindow> {
    return this.#open(this.#interfaceBrowser(), options)
  }

  /** Opens a window for a page of somebody else. It shares nothing with other windows and forgets everything when it closes. */
  async openWebPage(options: AppWindowOptions, rules: WebPageRules): Promise<AppWindow> {
    const browser = await this.#passingBrowser({ rules: webPageRules(rules), onOpen: (window) => this.#show(window), softwareWebGl: false })
    return this.#open(browser, options)
  }

  /** Opens a page out of sight that works at full speed and forgets everything when it closes. */
  async openWorker(options: AppWindowOptions): Promise<AppWindow> {
    const { own } = this.#options
    const switches = [`--host-resolver-rules=${own.resolverRule}, ${REACH_NOBODY}`]
    const browser = await this.#passingBrowser({ rules: workerRules(own), onOpen: () => {}, hidden: true, switches })
    return this.#open(browser, options)
  }

  /** Closes all windows and ends their browsers. */
  async close() {
    await Promise.all([...this.#browsers].map((browser) => browser.close()))
    await removeFolder(this.#passingFolder)
  }

  #interfaceBrowser(): WindowBrowser {
    const { own, profileFolder, switches = [] } = this.#options
    return (this.#interface ??= this.#browser({
      rules: interfaceRules(own),
      profileFolder,
      switches: [...switches, `--host-resolver-rules=${own.resolverRule}`, `--disk-cache-size=${CACHE_SIZE}`],
      dark: true,
      addressOfEmptyPage: (...emptyPage) => own.keepEmptyPage(...emptyPage),
      onStart: () => this.#onStart(),
      onExit: (lost) => lost && this.#events.emit('lost'),
      onForeignAddress: (url) => {
        if (!own.detour(url, 'pages')) openInUsersProfile(this.#options.program ?? findBrowser(), url)
      },
      onOpen: (window) => {
        this.#show(window)
        reloadAfterCrash(window)
      },
    }))
  }

  async #open(browser: WindowBrowser, options: AppWindowOptions): Promise<AppWindow> {
    this.#opening++
    try {
      const window = await browser.open(options)
      if (options.parent) joinToParent(window, options.parent, options.modal)
      return window
    } finally {
      this.#opening--
    }
  }

  #show(window: AppWindow) {
    this.#onScreen.add(window)
    window.on('focus', () => this.#events.emit('focus', window))
    window.on('closed', () => {
      this.#onScreen.delete(window)
      if (this.#onScreen.size === 0 && this.#opening === 0) this.#events.emit('all-closed')
    })
  }

  get #passingFolder() {
    return `${this.#options.profileFolder}-passing`
  }

  /** A browser with a new profile, which is removed when the browser ends. */
  async #passingBrowser(
    kind: Pick<WindowBrowserOptions, 'rules' | 'onOpen' | 'hidden' | 'switches' | 'softwareWebGl'>,
  ): Promise<WindowBrowser> {
    // Those of a program that was killed are still there.
    await (this.#leftovers ??= removeFolder(this.#passingFolder))
    const profileFolder = join(this.#passingFolder, randomUUID())
    const browser: WindowBrowser = this.#browser({
      ...kind,
      profileFolder,
      debuggingPort: undefined,
      onExit: () => {
        this.#browsers.delete(browser)
        removeFolder(profileFolder).catch(() => {})
      },
    })
    return browser
  }

  #browser(kind: Omit<WindowBrowserOptions, 'program'>): WindowBrowser {
    const browser = new WindowBrowser({ ...this.#options, program: this.#options.program ?? findBrowser(), ...kind })
    this.#browsers.add(browser)
    return browser
  }
}

/**
 * macOS gives the links of all programs to the browser that runs, also when that is the studio's window. Started without a
 * profile's name, the browser shows them where its user has everything else.
 */
function openInUsersProfile(program: string, url: string) {
  spawn(program, [url], { detached: true, stdio: 'ignore' })
    .on('error', (error) => console.warn('[TovanStudio][window] a link could not be opened', error))
    .unref()
}

/** A browser's helpers write for a moment after it has ended. */
const removeFolder = (path: string) => rm(path, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 })

import {
  type BrowserPage,
  BrowserProcess,
  type BrowserProcessOptions,
  type EmptyWindow,
  type UnaskedPage,
} from '../browser/browser-process'
import type { AppWindowOptions } from './app-window'
import { BrowserWindow } from './browser-window'
import { joinToParent } from './child-window'
import type { PageRules } from './page-rules'

export interface WindowBrowserOptions extends Omit<BrowserProcessOptions, 'onUnaskedPage'> {
  rules: PageRules
  onOpen: (window: BrowserWindow) => void
  /** Another program has given the browser this address to open. */
  onForeignAddress?: (url: string) => void
}

/** A browser that runs as long as it has windows. */
export class WindowBrowser {
  readonly #options: WindowBrowserOptions
  readonly #windows = new Map<string, BrowserWindow>()
  #process: BrowserProcess | undefined
  #opening: Promise<unknown> = Promise.resolve()
  #ahead: Promise<BrowserPage> | undefined

  constructor(options: WindowBrowserOptions) {
    this.#options = options
  }

  /** Has the browser start with a window that the next `open` takes. Settles when that is there, or can't be. */
  startAhead(look: EmptyWindow): Promise<unknown> {
    this.#ahead = this.#start(look)
    this.#opening = this.#ahead.catch(() => {})
    return this.#opening
  }

  /** One at a time: the first window starts the browser that the next one opens in. */
  open(options: AppWindowOptions): Promise<BrowserWindow> {
    const opened = this.#opening.then(async () => {
      const page = (await this.#openInRunning(options)) ?? (await this.#takeAhead()) ?? (await this.#start(options))
      const { connection: browser, processId } = this.#process!
      const window = this.#add(new BrowserWindow({ page, browser, processId, look: options, rules: this.#options.rules }))
      await window.ready
      const firstPage = options.firstPage?.()
      if (firstPage) window.expect(firstPage)
      // The caller has the window first, and can answer its page.
      setImmediate(() => page.goOn?.(firstPage))
      return window
    })
    this.#opening = opened.catch(() => {})
    return opened
  }

  async close() {
    await this.#opening
    await this.#process?.close()
  }

  async #openInRunning(look: EmptyWindow): Promise<BrowserPage | undefined> {
    if (this.#windows.size === 0) return undefined
    return this.#process?.openPage(look).catch((error) => {
      if (error.code !== 'gone') throw error
      return undefined
    })
  }

  #takeAhead(): Promise<BrowserPage> | undefined {
    const page = this.#ahead
    this.#ahead = undefined
    return page
  }

  async #start(look: EmptyWindow): Promise<BrowserPage> {
    await this.#process?.close()
    const { browser, page } = await BrowserProcess.start(
      { ...this.#options, onUnaskedPage: (unasked) => this.#judge(unasked), onExit: (lost) => this.#end(lost) },
      look,
    )
    this.#process = browser
    const { permissions, mayDownload } = this.#options.rules
    const { connection } = browser
    connection.send('Browser.grantPermissions', { permissions }).catch(() => {})
    if (!mayDownload) connection.send('Browser.setDownloadBehavior', { behavior: 'deny' }).catch(() => {})
    connection.on('Target.targetCrashed', ({ targetId, status, errorCode }) =>
      this.#windows.get(targetId)?.endPage({ reason: status, exitCode: errorCode }),
    )
    connection.on('Target.targetDestroyed', ({ targetId }) => this.#windows.get(targetId)?.end())
    return page
  }

  #add(window: BrowserWindow) {
    this.#windows.set(window.id, window)
    window.on('closed', () => {
      this.#windows.delete(window.id)
      // On some systems a browser outlives its last window.
      if (this.#windows.size === 0) void this.#process?.close()
    })
    this.#options.onOpen(window)
    return window
  }

  /** Shows the pages that a window's page may open, and closes all others unseen, such as a tab that the user opened. */
  #judge({ openerId = '', url, ...page }: UnaskedPage) {
    if (!openerId && /^https?:/.test(url)) this.#options.onForeignAddress?.(url)
    const opener = this.#windows.get(openerId)
    const window = opener?.adopt(page)
    if (!opener || !window) return this.#refuse(page)
    joinToParent(this.#add(window), opener)
    opener.emit('window-opened', { window })
  }

  /** The page may share its process with the one that opened it, which would wait with it for ever. It runs, but loads nothing. */
  #refuse({ targetId, session }: BrowserPage) {
    const orders = [session.send('Fetch.enable'), session.send('Runtime.runIfWaitingForDebugger')]
    for (const order of [...orders, this.#process!.connection.send('Target.closeTarget', { targetId })]) order.catch(() => {})
  }

  #end(lost: boolean) {
    this.#ahead = undefined
    this.#options.onExit(lost)
    for (const window of this.#windows.values()) window.end()
  }
}

import { EventEmitter } from 'node:events'
import { setTimeout as sleep } from 'node:timers/promises'
import { BrowserError } from '../browser/browser-error'
import type { BrowserPage } from '../browser/browser-process'
import type { PageSession } from '../browser/page-session'
import type { AppWindow, AppWindowEvents, AppWindowOptions } from './app-window'
import { reportConsole } from './page-console'
import { PAGE_GUARD } from './page-guard'
import { watchPulse } from './page-pulse'
import type { PageRules } from './page-rules'
import { directTraffic } from './page-traffic'

export interface BrowserWindowSetup {
  page: BrowserPage
  /** The line to the browser that shows the page. */
  browser: PageSession
  processId: number
  look: Pick<AppWindowOptions, 'backgroundColor' | 'pageScript'>
  rules: PageRules
}

type EventMap = { [Name in keyof AppWindowEvents]: [AppWindowEvents[Name]] }

interface Bounds {
  width?: number
  height?: number
  windowState?: 'normal' | 'minimized' | 'maximized' | 'fullscreen'
}

interface Frame {
  parentId?: string
  loaderId: string
  url: string
  urlFragment?: string
  unreachableUrl?: string
}

const HANG_MS = 2_000
const FOCUS_REPORT = 'tovanWindowFocused'
const FOCUS_SCRIPT = `if (window === window.top) {
  let focused = false
  const look = () => {
    if (document.hasFocus() && !focused) ${FOCUS_REPORT}('')
    focused = document.hasFocus()
  }
  for (const type of ['focus', 'blur']) addEventListener(type, look)
  look()
}`

/** A window of a Chromium-family browser. */
export class BrowserWindow implements AppWindow {
  readonly id: string
  readonly page: PageSession
  /** Settles when the window can load an address. One that loads sooner would miss the page script and the news of its page. */
  readonly ready: Promise<unknown>
  readonly #setup: BrowserWindowSetup
  readonly #events = new EventEmitter<EventMap>().setMaxListeners(0)
  readonly #stopPulse: () => void
  #url = 'about:blank'
  #wantedUrl = this.#url
  #firstPage: { url: string; loaded: Promise<void> } | undefined
  #loadError = 'ERR_FAILED'
  #shown = false
  #pageGone = false
  #whenKilled: (() => void) | undefined
  /** The addresses of the windows that the page was allowed to open, and that haven't come yet. */
  readonly #permits: string[] = []
  #destroyed = false

  constructor(setup: BrowserWindowSetup) {
    const { page, look, rules } = setup
    this.#setup = setup
    this.id = page.targetId
    this.page = page.session
    this.#listen()
    this.#stopPulse = watchPulse(this.page, (responsive) => this.emit(responsive ? 'responsive' : 'unresponsive', undefined))
    this.#prepare(look)
    directTraffic(this.page, this.id, rules)
    this.ready = this.page.send('Runtime.runIfWaitingForDebugger').catch(() => {})
  }

  get processId() {
    return this.#setup.processId
  }

  get destroyed() {
    return this.#destroyed
  }

  url() {
    return this.#url
  }

  on<Name extends keyof AppWindowEvents>(event: Name, listener: (details: AppWindowEvents[Name]) => void) {
    this.#events.on(event, listener as never)
    return () => void this.#events.off(event, listener as never)
  }

  emit<Name extends keyof AppWindowEvents>(event: Name, details: AppWindowEvents[Name]) {
    this.#events.emit(event, ...([details] as never))
  }

  async evaluate<T>(expression: string, { userGesture = false } = {}): Promise<T> {
    const { result, exceptionDetails } = await this.page.send<{
      result: { value: T }
      exceptionDetails?: { text: string; exception?: { description?: string } }
    }>('Runtime.evaluate', { expression, userGesture, awaitPromise: true, returnByValue: true })
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
    return result.value
  }

  /** The window is on its way to its first page. */
  expect(url: string) {
    const loaded = this.#untilLoaded()
    loaded.catch(() => {})
    this.#firstPage = { url, loaded }
  }

  async loadUrl(url: string) {
    const first = this.#firstPage
    this.#firstPage = undefined
    if (first?.url === url) return first.loaded
    const { loaderId, errorText } = await this.page.send<{ loaderId?: string; errorText?: string }>('Page.navigate', { url })
    if (errorText) {
      const errorCode = errorText.replace('net::', '')
      // After an aborted load the present page stays, so the code belongs to no event.
      if (errorCode !== 'ERR_ABORTED') this.#loadError = errorCode
      throw new BrowserError('load', `The window can't load ${url.slice(0, 200)}: ${errorCode}`)
    }
    // Without a loader only the part behind "#" has changed.
    if (loaderId) await this.#untilLoaded(loaderId)
  }

  loadHtml(html: string) {
    return this.loadUrl(this.#setup.rules.addressOf(html, this.id))
  }

  async fill(html: string) {
    // The window's empty page may still be on its way, and would take the place of the text.
    await this.page.send('Page.stopLoading')
    await this.page.send('Page.setDocumentContent', { frameId: this.id, html })
    // The window's empty page is older than the scripts for every document.
    await this.evaluate(PAGE_GUARD)
  }

  async reload() {
    // A page that hangs would keep its process from showing the next one.
    if (!this.#pageGone && !(await this.#answers())) {
      await new Promise<void>((resolve) => {
        this.#whenKilled = resolve
        this.#tell('Page.crash')
      })
    }
    await this.loadUrl(this.#wantedUrl)
  }

  async clearHistory() {
    await this.page.send('Page.resetNavigationHistory')
  }

  async goBack() {
    const { currentIndex, entries } = await this.page.send<{ currentIndex: number; entries: { id: number }[] }>('Page.getNavigationHistory')
    const former = entries[currentIndex - 1]
    if (former) await this.page.send('Page.navigateToHistoryEntry', { entryId: former.id })
    return former !== undefined
  }

  async show() {
    if ((await this.#state()) === 'minimized') await this.restore()
    await this.focus()
  }

  async focus() {
    await this.page.send('Page.bringToFront')
  }

  minimize() {
    return this.#setBounds({ windowState: 'minimized' })
  }

  restore() {
    return this.#setBounds({ windowState: 'normal' })
  }

  async isFullScreen() {
    return (await this.#state()) === 'fullscreen'
  }

  setFullScreen(fullScreen: boolean) {
    return this.#setBounds({ windowState: fullScreen ? 'fullscreen' : 'normal' })
  }

  async close() {
    if (this.#destroyed) return
    const closed = new Promise<void>((resolve) => this.on('closed', resolve))
    // The browser refuses when the window is already closing.
    this.#setup.browser.send('Target.closeTarget', { targetId: this.id }).catch(() => {})
    await closed
  }

  /** Takes over a page that this window's page has opened. Undefined when the rules don't allow that page. */
  adopt(page: BrowserPage): BrowserWindow | undefined {
    const url = this.#permits.shift()
    if (url === undefined) return undefined
    // Asked again: the rules may count windows, and others may have opened since the page asked for this one.
    if (this.#setup.rules.mayOpenWindow?.(url)) return new BrowserWindow({ ...this.#setup, page })
    this.emit('window-refused', { url })
    return undefined
  }

  /** The browser's word that the page's process ended. */
  endPage(details: AppWindowEvents['page-gone']) {
    this.#pageGone = true
    if (this.#whenKilled) this.#whenKilled()
    else this.emit('page-gone', details)
    this.#whenKilled = undefined
  }

  /** The browser's word that the window is gone. */
  end() {
    if (this.#destroyed) return
    this.#destroyed = true
    this.#stopPulse()
    this.emit('closed', undefined)
  }

  #listen() {
    reportConsole(this.page, (message) => this.emit('console-message', message))
    this.page.on('Page.frameNavigated', ({ frame }: { frame: Frame }) => this.#navigated(frame))
    this.page.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (frameId === this.id) this.#url = this.#wantedUrl = url
    })
    this.page.on('Page.lifecycleEvent', ({ name }) => {
      if (name !== 'firstPaint' || this.#shown) return
      this.#shown = true
      this.emit('ready-to-show', undefined)
    })
    this.page.on('Page.windowOpen', ({ url, userGesture }) => {
      // The browser itself blocks windows that the user hasn't asked for with a click or a key.
      if (userGesture && this.#setup.rules.mayOpenWindow?.(url)) this.#permits.push(url)
      else this.emit('window-refused', { url })
    })
    this.page.on('Runtime.bindingCalled', ({ name }) => {
      if (name === FOCUS_REPORT) this.emit('focus', undefined)
    })
  }

  #prepare({ backgroundColor, pageScript }: BrowserWindowSetup['look']) {
    const [r, g, b] = [1, 3, 5].map((start) => Number.parseInt(backgroundColor.slice(start, start + 2), 16))
    this.#tell('Page.enable')
    this.#tell('Page.setLifecycleEventsEnabled', { enabled: true })
    this.#tell('Emulation.setDefaultBackgroundColorOverride', { color: { r, g, b } })
    this.#tell('Page.addScriptToEvaluateOnNewDocument', { source: PAGE_GUARD })
    if (pageScript) this.#tell('Page.addScriptToEvaluateOnNewDocument', { source: pageScript })
    // In a world of its own, where the page's scripts can't call it.
    const worldName = 'tovan-window'
    this.#tell('Runtime.addBinding', { name: FOCUS_REPORT, executionContextName: worldName })
    this.#tell('Page.addScriptToEvaluateOnNewDocument', { source: FOCUS_SCRIPT, worldName })
  }

  #navigated({ parentId, url, urlFragment = '', unreachableUrl }: Frame) {
    const isMainFrame = parentId === undefined
    if (unreachableUrl) {
      this.emit('load-failed', { url: unreachableUrl, errorCode: isMainFrame ? this.#loadError : 'ERR_FAILED', isMainFrame })
    }
    if (!isMainFrame) return
    this.#pageGone = false
    this.#loadError = 'ERR_FAILED'
    this.#url = url + urlFragment
    this.#wantedUrl = unreachableUrl ?? this.#url
    this.emit('navigated', { url: this.#url })
  }

  /** Without a loader it is the next page that is waited for. */
  #untilLoaded(loaderId?: string): Promise<void> {
    return new Promise((resolve, reject) => {
      const settle = (error?: BrowserError) => {
        for (const stop of stops) stop()
        if (error) reject(error)
        else resolve()
      }
      const fail = (reason: string) => settle(new BrowserError('load', `The page did not load: ${reason}.`))
      const stops = [
        this.page.on('Page.lifecycleEvent', (event) => {
          if (event.name === 'load' && event.loaderId === loaderId) settle()
        }),
        this.page.on('Page.frameNavigated', ({ frame }: { frame: Frame }) => {
          if (frame.parentId) return
          loaderId ??= frame.loaderId
          if (frame.loaderId !== loaderId) fail('another one took its place')
          else if (frame.unreachableUrl) fail(this.#loadError)
        }),
        this.on('page-gone', ({ reason }) => fail(`its process ended (${reason})`)),
        this.on('closed', () => fail('the window was closed')),
      ]
    })
  }

  async #answers(): Promise<boolean> {
    const answer = this.page.send('Runtime.evaluate', { expression: '0' }).then(() => true)
    return Promise.race([answer, sleep(HANG_MS, false, { ref: false })]).catch(() => true)
  }

  async #state() {
    const { bounds } = await this.#setup.browser.send<{ bounds: Bounds }>('Browser.getWindowForTarget', { targetId: this.id })
    return bounds.windowState
  }

  async #setBounds(bounds: Bounds) {
    const { windowId } = await this.#setup.browser.send<{ windowId: number }>('Browser.getWindowForTarget', { targetId: this.id })
    await this.#setup.browser.send('Browser.setWindowBounds', { windowId, bounds })
  }

  /** For orders whose failure only means that the page is gone already. */
  #tell(method: string, params?: object) {
    this.page.send(method, params).catch(() => {})
  }
}

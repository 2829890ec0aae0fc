import type { PageSession } from '../browser/page-session'

export interface AppWindowOptions {
  width: number
  height: number
  title: string
  /** Fills the window until its page has painted. */
  backgroundColor: string
  /** The first content: a whole HTML document. */
  html: string
  /** Runs before the page's own scripts in every document of the window's main frame. */
  pageScript?: string
  /** Closes together with this window. */
  parent?: AppWindow
  /** The parent takes no input while this window is open. */
  modal?: boolean
}

export interface AppWindowEvents {
  'load-failed': { url: string; errorCode: number; errorDescription: string; isMainFrame: boolean }
  /** Levels: 0 debug, 1 info, 2 warning, 3 error. */
  'console-message': { level: 0 | 1 | 2 | 3; message: string; line: number; sourceId: string }
  'page-gone': { reason: string; exitCode: number }
  unresponsive: undefined
  responsive: undefined
  /** Once for each window. */
  'ready-to-show': undefined
  focus: undefined
  /** The main frame shows another document. What belonged to the former one is gone. */
  navigated: { url: string }
  closed: undefined
}

export interface AppWindow {
  readonly id: string
  readonly page: PageSession
  readonly destroyed: boolean
  /** Address of the document in the main frame. */
  url(): string
  on<Name extends keyof AppWindowEvents>(event: Name, listener: (details: AppWindowEvents[Name]) => void): () => void
  evaluate<T>(expression: string, options?: { userGesture?: boolean }): Promise<T>
  /** Both resolve when the page has loaded and reject when it can't be. */
  loadUrl(url: string): Promise<void>
  loadHtml(html: string): Promise<void>
  close(): Promise<void>
}

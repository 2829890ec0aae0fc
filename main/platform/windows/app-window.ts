import type { PageSession } from '../browser/page-session'

export interface AppWindowOptions {
  width: number
  height: number
  title: string
  /** As `#rrggbb`. Fills the window wherever its page has not painted. */
  backgroundColor: string
  /** Runs before the page's own scripts in every document of the window. */
  pageScript?: string
  /**
   * Asked once the window can show a page: the address of the interface's page that it begins with, or undefined for an empty one.
   * `loadUrl` with the same address then waits for that page. No load is as quick.
   */
  firstPage?: () => string | undefined
  /** Closes together with this window. */
  parent?: AppWindow
  /** The parent takes no input while this window is open. */
  modal?: boolean
}

export interface AppWindowEvents {
  /** `errorCode` is the browser's name for the failure, such as `ERR_CONNECTION_REFUSED`. */
  'load-failed': { url: string; errorCode: string; isMainFrame: boolean }
  /** Levels: 0 debug, 1 info, 2 warning, 3 error. */
  'console-message': { level: 0 | 1 | 2 | 3; message: string; line: number; sourceId: string }
  /** The page's process ended. */
  'page-gone': { reason: string; exitCode: number }
  unresponsive: undefined
  responsive: undefined
  /** The window shows a page for the first time. */
  'ready-to-show': undefined
  focus: undefined
  /** The main frame shows another document. What belonged to the former one is gone. */
  navigated: { url: string }
  /** The page wanted a window that its rules don't allow. */
  'window-refused': { url: string }
  /** The page opened a window that its rules allow. */
  'window-opened': { window: AppWindow }
  closed: undefined
}

/** A window is on the screen from the moment it is opened, in its background colour and with its title. */
export interface AppWindow {
  readonly id: string
  readonly page: PageSession
  /** The process that owns the window on the screen. Dialogs of the system are attached to its front window. */
  readonly processId: number
  readonly destroyed: boolean
  /** Address of the document in the main frame. */
  url(): string
  on<Name extends keyof AppWindowEvents>(event: Name, listener: (details: AppWindowEvents[Name]) => void): () => void
  /** Runs in the page and answers a copy of the value, awaited when it is a promise. */
  evaluate<T>(expression: string, options?: { userGesture?: boolean }): Promise<T>

  /** Both resolve when the page has loaded, and reject when it can't be, or when another one takes its place. */
  loadUrl(url: string): Promise<void>
  loadHtml(html: string): Promise<void>
  /** Shows the text of a document in a window that has not loaded a page yet. No load is as quick. */
  fill(html: string): Promise<void>
  /** Loads the page anew, even one that crashed or no longer answers. */
  reload(): Promise<void>
  clearHistory(): Promise<void>
  /** False when there is nothing to go back to. */
  goBack(): Promise<boolean>

  /** Brings the window to the front, also a minimised one. */
  show(): Promise<void>
  focus(): Promise<void>
  minimize(): Promise<void>
  restore(): Promise<void>
  isFullScreen(): Promise<boolean>
  setFullScreen(fullScreen: boolean): Promise<void>
  close(): Promise<void>
}

import type { AppWindow } from '../../platform/windows/app-window'
import type { AppWindows } from '../../platform/windows/app-windows'
import { addIsolatedScript } from '../../platform/windows/isolated-script'
import { BROWSER_ACTION, browserToolbar } from './browser-toolbar'
import { externalUrl } from './external-url'

interface Options {
  windows: Pick<AppWindows, 'openWebPage'>
  locale: string
  /** The window that it lies over. */
  parent: AppWindow
}

/** Sites without a background of their own count on a white one. */
const LOOK = { width: 1120, height: 760, title: 'TovanStudio', backgroundColor: '#ffffff' }
const isAllowed = (url: string) => externalUrl(url) !== null

/** Shows a web site in a small window with a toolbar. Resolves when the site is there, or when the user has closed it before. */
export async function openInAppBrowser(url: string, { windows, locale, parent }: Options): Promise<void> {
  if (parent.destroyed) throw new Error('The application window is unavailable.')
  const window = await windows.openWebPage({ ...LOOK, parent, modal: true }, { mayNavigate: isAllowed })
  // What the site wants to open beside itself takes its place.
  window.on('window-refused', (wanted) => {
    if (isAllowed(wanted.url)) window.loadUrl(wanted.url).catch(() => {})
  })
  try {
    const onCall = (action: string) => void act(window, action).catch(() => {})
    await addIsolatedScript(window, { name: BROWSER_ACTION, source: browserToolbar(locale), onCall })
    await window.loadUrl(url)
    // The window's first, empty page is nothing to go back to.
    await window.clearHistory()
  } catch (error) {
    if (window.destroyed) return
    await window.close()
    throw error
  }
}

async function act(window: AppWindow, action: string): Promise<void> {
  if (action === 'fullscreen') await window.setFullScreen(!(await window.isFullScreen()))
  else if (action === 'close' || !(await window.goBack())) await window.close()
}

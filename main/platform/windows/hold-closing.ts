import type { AppWindow } from './app-window'

/** Asks the page whether it objects itself, as an editor with open changes does. Its own handlers don't hear the difference. */
const OBJECTS = `(() => {
  const event = document.createEvent('BeforeUnloadEvent')
  event.initEvent('beforeunload', false, true)
  return !dispatchEvent(event) || event.returnValue !== ''
})()`

const HOLD = `addEventListener('beforeunload', (event) => { if (event.isTrusted) event.preventDefault() })`

/**
 * From now on the window closes or loads its page anew only after `finish` when the user wants that, and does neither when the page
 * objects. Returns the function that lets the page go.
 */
export async function holdClosing(window: AppWindow, finish: () => Promise<unknown>): Promise<() => void> {
  const { page } = window
  let held = true
  let leaving = false
  let reloading = false
  /** Why the page wants to show another document, while it does. */
  let navigation: string | undefined

  /** What a page sends while it goes away may not arrive: of a long storyboard the last edit didn't. */
  async function leave(isReload: boolean) {
    if (await window.evaluate<boolean>(OBJECTS)) return
    await finish()
    if (!isReload) return window.close()
    reloading = true
    await page.send('Page.reload')
  }

  page.on('Page.javascriptDialogOpening', ({ type }: { type: string }) => {
    if (type !== 'beforeunload') return
    const reason = navigation
    navigation = undefined
    // The browser's own question goes before anybody can read it.
    const goes = !held || reloading
    page.send('Page.handleJavaScriptDialog', { accept: goes }).catch(() => {})
    if (goes || leaving || (reason && reason !== 'reload')) return
    leaving = true
    leave(reason !== undefined)
      .catch((error) => console.warn('[TovanStudio][window] The window could not be closed or loaded anew as the user wished.', error))
      .finally(() => {
        leaving = false
      })
  })
  page.on('Page.frameRequestedNavigation', ({ frameId, reason }: { frameId: string; reason: string }) => {
    if (frameId === window.id) navigation = reason
  })
  // The browser's own menu asks no page.
  page.on('Page.frameStartedNavigating', ({ frameId, navigationType }: { frameId: string; navigationType: string }) => {
    if (frameId === window.id && !/samedocument/i.test(navigationType)) navigation ??= navigationType
  })
  // Browsers ask pages only that the user has touched.
  const hold = (script: string) => window.evaluate(script, { userGesture: true })
  page.on('Page.frameNavigated', ({ frame }: { frame: { parentId?: string } }) => {
    navigation = undefined
    if (frame.parentId !== undefined) return
    reloading = false
    if (held) hold('0').catch(() => {})
  })
  // Also when the page is loaded anew, by the user or after a crash.
  await page.send('Page.addScriptToEvaluateOnNewDocument', { source: HOLD })
  await hold(HOLD)
  return () => {
    held = false
  }
}

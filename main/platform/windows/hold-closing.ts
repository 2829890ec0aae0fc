import type { AppWindow } from './app-window'

/** Asks the page whether it objects itself, as an editor with open changes does. Its own handlers don't hear the difference. */
const OBJECTS = `(() => {
  const event = document.createEvent('BeforeUnloadEvent')
  event.initEvent('beforeunload', false, true)
  return !dispatchEvent(event) || event.returnValue !== ''
})()`

const HOLD = `addEventListener('beforeunload', (event) => { if (event.isTrusted) event.preventDefault() })`

/**
 * From now on the window of the present page closes only after `finish` when the user closes it, and stays open when the page
 * objects. Returns the function that lets the page go.
 */
export async function holdClosing(window: AppWindow, finish: () => Promise<unknown>): Promise<() => void> {
  const { page } = window
  let held = true
  let closing = false
  /** Why the page wants to show another document, while it does. */
  let navigation: string | undefined

  async function close() {
    try {
      if (await window.evaluate<boolean>(OBJECTS)) return
      await finish()
      await window.close()
    } finally {
      closing = false
    }
  }

  page.on('Page.javascriptDialogOpening', ({ type }: { type: string }) => {
    if (type !== 'beforeunload') return
    const reason = navigation
    navigation = undefined
    // The browser's own question goes before anybody can read it.
    page.send('Page.handleJavaScriptDialog', { accept: !held || reason === 'reload' }).catch(() => {})
    if (!held || closing || reason) return
    closing = true
    close().catch((error) => console.warn('[TovanStudio][window] The window could not be closed as the user wished.', error))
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
    if (held && frame.parentId === undefined) hold('0').catch(() => {})
  })
  // Also when the page is loaded anew, by the user or after a crash.
  await page.send('Page.addScriptToEvaluateOnNewDocument', { source: HOLD })
  await hold(HOLD)
  return () => {
    held = false
  }
}

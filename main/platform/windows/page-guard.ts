/**
 * Runs in every document of a window and keeps the browser from doing there what a program's window doesn't do: zoom,
 * reload, print, search, open tabs, show its own menu, or leave for a dropped file. The page's own handlers still find
 * these events untouched.
 */
export const PAGE_GUARD = String.raw`(() => {
  const isMac = navigator.platform.startsWith('Mac')
  // Closing the window is left to the Mac's Command+W, which does so in every program there.
  const WITH_COMMAND = [...'fghjnoprstu+-=0', 'f4', 'f5', ...(isMac ? '[]' : 'w')]
  const WITH_COMMAND_AND_SHIFT = [...'gnoprt+-=_', 'f5', 'delete', ...(isMac ? '' : 'w')]
  const ALONE = ['f1', 'f3', 'f5', 'f7']

  function isBrowserCommand(event) {
    const key = event.key?.toLowerCase() ?? ''
    if (key.startsWith('browser')) return true
    if (event.altKey) return !isMac && !event.ctrlKey && ['arrowleft', 'arrowright', 'home'].includes(key)
    if (isMac ? event.metaKey : event.ctrlKey) return (event.shiftKey ? WITH_COMMAND_AND_SHIFT : WITH_COMMAND).includes(key)
    return ALONE.includes(key) || (event.shiftKey && key === 'escape')
  }

  function suppress(event) {
    event.preventDefault()
    let prevented = false
    Object.defineProperties(event, {
      defaultPrevented: { get: () => prevented },
      preventDefault: { value: () => { prevented = true } },
    })
  }

  const within = (event, selector) => event.composedPath().some((node) => node instanceof Element && node.matches(selector))
  const opensTab = (event) => (event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey) && within(event, 'a[href]')
  const guard = (type, applies) =>
    addEventListener(type, (event) => { if (applies(event)) suppress(event) }, { capture: true, passive: false })

  guard('keydown', isBrowserCommand)
  guard('wheel', (event) => event.ctrlKey)
  guard('mouseup', (event) => event.button === 3 || event.button === 4)
  guard('click', opensTab)
  guard('auxclick', opensTab)
  guard('contextmenu', (event) => !within(event, 'input, textarea, [contenteditable]'))
  for (const type of ['dragover', 'drop']) {
    addEventListener(type, (event) => {
      if (event.defaultPrevented || !event.dataTransfer?.types.includes('Files')) return
      event.preventDefault()
      event.dataTransfer.dropEffect = 'none'
    })
  }
})()`

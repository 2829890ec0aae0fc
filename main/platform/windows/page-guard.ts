/**
 * Runs in every document of a window and keeps the browser from doing there what a program's window doesn't do: zoom,
 * reload, print, save, search, open tabs or developer tools, show its own menu, or leave for a dropped file. The page's own handlers still find
 * these events untouched.
 */
export const PAGE_GUARD = String.raw`(() => {
  const isMac = navigator.platform.startsWith('Mac')
  // Closing, hiding and quitting are left to the Mac's keys, which do so in every program there.
  const keys = (modifiers, names) => names.split(' ').map((name) => modifiers + name)
  const BROWSER_COMMANDS = new Set(isMac ? [
    ...keys('command ', 'D E F G J N O P R S T U Y + - 0 , [ ] ArrowLeft ArrowRight'),
    ...keys('command shift ', 'B C D G H J N O P R T + - Delete'),
    ...keys('command alt ', 'B C F I J L U'),
  ] : [
    ...keys('', 'F1 F3 F5 F7 F12'),
    ...keys('shift ', 'Escape F3 F5'),
    ...keys('alt ', 'ArrowLeft ArrowRight Home'),
    ...keys('command ', 'D F G H J N O P R S T U W + - 0 F4 F5'),
    ...keys('command shift ', 'C D G I J N O P R T W + - F5 Delete'),
  ])
  const MOVES_CARET = ['command ArrowLeft', 'command ArrowRight']
  const TEXT_FIELD = 'input, textarea, [contenteditable]'

  /** The browser goes by the key codes, which stay the same where the keyboard writes other letters. */
  function keyName({ key, keyCode }) {
    if ((keyCode >= 48 && keyCode <= 57) || (keyCode >= 65 && keyCode <= 90)) return String.fromCharCode(keyCode)
    return { 96: '0', 107: '+', 109: '-', 187: '+', 188: ',', 189: '-', 219: '[', 221: ']' }[keyCode] ?? key
  }

  function isBrowserCommand(event) {
    if (event.key?.startsWith('Browser')) return true
    const { shiftKey, altKey } = event
    const command = isMac ? event.metaKey : event.ctrlKey
    const name = (command ? 'command ' : '') + (shiftKey ? 'shift ' : '') + (altKey ? 'alt ' : '') + keyName(event)
    return BROWSER_COMMANDS.has(name) && !(MOVES_CARET.includes(name) && within(event, TEXT_FIELD))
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

  // Where a page may open windows, they come without tabs and address bar.
  const { open } = window
  window.open = (url, target, features) => open.call(window, url, target, features ? features + ',popup' : 'popup')

  guard('keydown', isBrowserCommand)
  guard('wheel', (event) => event.ctrlKey)
  guard('mouseup', (event) => event.button === 3 || event.button === 4)
  guard('click', opensTab)
  guard('auxclick', opensTab)
  guard('contextmenu', (event) => !within(event, TEXT_FIELD))
  for (const type of ['dragover', 'drop']) {
    addEventListener(type, (event) => {
      if (event.defaultPrevented || !event.dataTransfer?.types.includes('Files')) return
      event.preventDefault()
      event.dataTransfer.dropEffect = 'none'
    })
  }
})()`

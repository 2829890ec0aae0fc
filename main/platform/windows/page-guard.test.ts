/*
 * Checks the page guard in a real window: synthetic events go to elements of a small page, and
 * each result is compared with a table row. A row says whether the browser would still act on the
 * event, while the page's own handler must find it untouched in every case. Both tests share one
 * window. The second turns it into a Mac's and leaves it so, which is why the rows for other
 * keyboards have to run first.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openTestWindow } from '../bridge/test-window'

/**
 * One element for each case the guard tells apart: a text field, a link with an `href`, and
 * something that is neither.
 */
const PAGE = '<!doctype html><input><a href="/other.html">Link</a><div>Text</div>'

let studio: Awaited<ReturnType<typeof openTestWindow>>

beforeAll(async () => {
  studio = await openTestWindow('', PAGE)
})
// `studio` is still undefined here when opening the window has failed.
afterAll(() => studio?.close())

/** Whether the browser would still do what it does on its own account, and whether the page's handler found the event untouched. */
function dispatch(element: string, type: string, details: object): Promise<{ left: boolean; untouched: boolean }> {
  // Chosen by the first letter of the type, so `mouseup`, `auxclick` and `contextmenu` fall
  // through to `MouseEvent`. The class matters because a constructor drops the fields it doesn't
  // know: a `MouseEvent` would lose `key`.
  const className = { k: 'KeyboardEvent', w: 'WheelEvent' }[type[0]!] ?? 'MouseEvent'
  // `dispatchEvent` returns false once a cancelable event was cancelled. The guard cancels in the
  // capture phase and then hides that behind a `defaultPrevented` of its own, so this later
  // listener still reads false: Ctrl+R gives `left: false, untouched: true`.
  return studio.window.evaluate(`(() => {
    let untouched
    addEventListener('${type}', (event) => { untouched = !event.defaultPrevented }, { once: true })
    const init = { bubbles: true, cancelable: true, ...${JSON.stringify(details)} }
    return { left: document.querySelector('${element}').dispatchEvent(new ${className}('${type}', init)), untouched }
  })()`)
}

const [ctrl, shift, alt, meta] = [{ ctrlKey: true }, { shiftKey: true }, { altKey: true }, { metaKey: true }]
/**
 * Key codes of letters equal the character codes of their capitals, so pass a capital: 'R' gives
 * 82, whereas 'r' would give 114, the code of F3.
 */
const letter = (key: string) => ({ key: key.toLowerCase(), keyCode: key.charCodeAt(0) })

/**
 * `left: true` means that the browser keeps the key. The Cyrillic row has code 82, which the guard
 * reads as R whatever the key writes. The AltGr row becomes `command alt O`, and the list for this
 * platform has no entry with both modifiers.
 */
const keys = [
  { name: 'reload', key: { ...ctrl, ...letter('R') }, left: false },
  { name: 'reload on a Cyrillic keyboard', key: { ...ctrl, key: 'к', keyCode: 82 }, left: false },
  { name: 'reload with F5', key: { key: 'F5', keyCode: 116 }, left: false },
  { name: 'print', key: { ...ctrl, ...letter('P') }, left: false },
  { name: 'save the page', key: { ...ctrl, ...letter('S') }, left: false },
  { name: 'zoom in', key: { ...ctrl, ...shift, key: '+', keyCode: 187 }, left: false },
  { name: 'zoom out on the number pad', key: { ...ctrl, key: '-', keyCode: 109 }, left: false },
  { name: 'developer tools', key: { ...ctrl, ...shift, ...letter('I') }, left: false },
  { name: 'back', key: { ...alt, key: 'ArrowLeft', keyCode: 37 }, left: false },
  { name: 'copy', key: { ...ctrl, ...letter('C') }, left: true },
  { name: 'redo', key: { ...ctrl, ...shift, ...letter('Z') }, left: true },
  { name: 'a word to the left', key: { ...ctrl, key: 'ArrowLeft', keyCode: 37 }, left: true },
  { name: 'delete a word', key: { ...ctrl, key: 'Backspace', keyCode: 8 }, left: true },
  { name: 'a letter with AltGr', key: { ...ctrl, ...alt, key: 'ó', keyCode: 79 }, left: true },
]
/**
 * Here `command` is the meta key, so Ctrl+F is plain `F` to the guard and passes. Code 73 makes
 * `ˆ` count as I.
 */
const macKeys = [
  { name: 'reload', key: { ...meta, ...letter('R') }, left: false },
  { name: 'developer tools', key: { ...meta, ...alt, key: 'ˆ', keyCode: 73 }, left: false },
  { name: 'start of the line', key: { ...meta, key: 'ArrowLeft', keyCode: 37 }, left: true },
  { name: 'hide the program', key: { ...meta, ...letter('H') }, left: true },
  { name: 'a letter to the right', key: { ...ctrl, ...letter('F') }, left: true },
]
/**
 * The element decides some of these: the same `contextmenu` is cancelled on the `div` and left to
 * the `input`.
 */
const pointer = [
  { name: 'zoom with the wheel', element: 'div', type: 'wheel', details: ctrl, left: false },
  { name: 'scroll', element: 'div', type: 'wheel', details: {}, left: true },
  { name: 'back with the mouse', element: 'div', type: 'mouseup', details: { button: 3 }, left: false },
  { name: 'a link in a new tab', element: 'a', type: 'auxclick', details: { button: 1 }, left: false },
  { name: "the browser's menu", element: 'div', type: 'contextmenu', details: {}, left: false },
  { name: 'the menu of a text field', element: 'input', type: 'contextmenu', details: {}, left: true },
]

test('keeps the browser from its own shortcuts, and text fields working', async () => {
  // The name is part of both sides so that a failure shows which row it was.
  for (const { name, key, left } of keys)
    expect({ name, ...(await dispatch('input', 'keydown', key)) }).toEqual({ name, left, untouched: true })
  for (const { name, element, type, details, left } of pointer)
    expect({ name, ...(await dispatch(element, type, details)) }).toEqual({ name, left, untouched: true })
})

test('goes by the keys of the Mac there', async () => {
  await studio.window.page.send('Emulation.setUserAgentOverride', { userAgent: 'Test', platform: 'MacIntel' })
  // The guard reads `navigator.platform` once per document, so the override counts only after a
  // reload.
  await studio.window.reload()
  for (const { name, key, left } of macKeys)
    expect({ name, ...(await dispatch('input', 'keydown', key)) }).toEqual({ name, left, untouched: true })
  // Outside a text field the same key means going back, not moving the caret.
  expect(await dispatch('div', 'keydown', { ...meta, key: 'ArrowLeft', keyCode: 37 })).toMatchObject({ left: false })
})

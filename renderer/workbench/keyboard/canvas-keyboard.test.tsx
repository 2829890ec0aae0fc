/*
 * Checks which keys the canvas answers and which it leaves to the browser, fields, menus and
 * dialogs. Each test opens an editor that followCanvasKeyboard listens for, sends keys either as
 * bare events on the body or through userEvent with real focus, and looks at the recorded calls or
 * the editor state. Key events are cancelable, and a prevented default is the sign that the canvas
 * took the key.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { createSampleGroup, createSampleWindow } from '#schema/canvas/sample-canvas'
import {
  ActionMenu,
  ActionMenuContent,
  ActionMenuItem,
  ActionMenuTrigger,
  AlertDialog,
  AlertDialogAction,
  AlertDialogContent,
  AlertDialogTitle,
  Dialog,
  DialogContent,
  DialogTitle,
} from '../../foundation/overlays'
import { I18nProvider } from '../../foundation/texts/i18n'
import type { EditorState } from '../editor/editor-state'
import { createTestEditor } from '../editor/test-editor'
import { followCanvasKeyboard } from './follow-canvas-keyboard'

/**
 * These editor methods are replaced by recorders, so a test sees the request but not its effect.
 * Anything not named here runs for real and is checked through the state.
 */
const ACTIONS = [
  ...['undo', 'redo', 'requestDeleteActiveCollection', 'requestDeleteWindow', 'deleteSelectedConnection', 'copySelectedWindow'],
  ...['setZoom', 'fitCanvasToContent', 'startConnection', 'createGroupFromSelection', 'ungroupSelectedGroup'],
] as const

/** An editor that answers the keyboard. `calls` names what it was asked for. */
function openEditor(state: Partial<EditorState> = {}) {
  const windows = ['a', 'b'].map((id) => createSampleWindow({ id }))
  const editor = createTestEditor({ windows, groups: [createSampleGroup('group', windows)] }, state)
  const calls: string[] = []
  // The recorders have to be in place before followCanvasKeyboard gets the editor, so that it
  // cannot pick up the real methods.
  for (const name of ACTIONS) vi.spyOn(editor as Record<string, any>, name).mockImplementation(() => calls.push(name))
  // followCanvasKeyboard returns its own clean-up. Without it, the editor of one test would still
  // answer the keys of the next.
  onTestFinished(followCanvasKeyboard(editor))
  return { editor, calls }
}

function press(key: string, options: KeyboardEventInit = {}, type = 'keydown') {
  // An event that is not cancelable would ignore preventDefault, and the returned value would be
  // false for every key.
  const event = new KeyboardEvent(type, { key, cancelable: true, bubbles: true, ...options })
  document.body.dispatchEvent(event)
  return event.defaultPrevented
}

const ctrl = { ctrlKey: true }
const oneNode = { selectedWindowId: 'a' }
const twoNodes = { selectedWindowIds: ['a', 'b'] }
const group = { selectedGroupId: 'group' }
const folder = { projectView: 'folder' } as const

// In the folder view undo and redo still work, while deleting and copying a node do not, even with
// one selected. Rows without a call also demand that the browser keeps the key, as with Ctrl+V, or
// with Ctrl+G when a single node is selected.
test.each<{ key: string; options?: KeyboardEventInit; state?: Partial<EditorState>; call: string | undefined }>([
  { key: 'z', options: ctrl, call: 'undo' },
  { key: 'Z', options: { metaKey: true, shiftKey: true }, call: 'redo' },
  { key: 'y', options: ctrl, state: folder, call: 'redo' },
  { key: 'Delete', state: group, call: 'requestDeleteActiveCollection' },
  { key: 'Backspace', state: twoNodes, call: 'requestDeleteActiveCollection' },
  { key: 'Delete', state: oneNode, call: 'requestDeleteWindow' },
  { key: 'Delete', state: { selectedConnectionId: 'line' }, call: 'deleteSelectedConnection' },
  { key: 'Delete', call: undefined },
  { key: 'Delete', state: { ...folder, ...oneNode }, call: undefined },
  { key: 'c', options: ctrl, state: oneNode, call: 'copySelectedWindow' },
  { key: 'c', options: ctrl, state: { ...folder, ...oneNode }, call: undefined },
  { key: '=', options: ctrl, call: 'setZoom' },
  { key: '+', options: ctrl, call: 'setZoom' },
  { key: '0', options: ctrl, call: 'fitCanvasToContent' },
  { key: 'l', options: ctrl, state: oneNode, call: 'startConnection' },
  { key: 'l', options: ctrl, call: undefined },
  { key: 'g', options: ctrl, state: twoNodes, call: 'createGroupFromSelection' },
  { key: 'g', options: ctrl, state: group, call: 'ungroupSelectedGroup' },
  { key: 'g', options: ctrl, state: oneNode, call: undefined },
  { key: 'G', options: { ctrlKey: true, shiftKey: true }, state: group, call: undefined },
  { key: 'v', options: ctrl, call: undefined },
])('$key with $options and $state asks for $call', ({ key, options, state, call }) => {
  const { calls } = openEditor(state)
  const isTaken = press(key, options)
  // Comparing the whole list also catches a key that triggers two actions at once.
  expect(calls).toEqual(call ? [call] : [])
  expect(isTaken).toBe(call !== undefined)
})

test('a held key groups once, and undoes on and on', () => {
  const { calls } = openEditor(twoNodes)
  // The recorder leaves both nodes selected, so only the repeat flag can keep the second and third
  // event from grouping again.
  for (const repeat of [false, true, true]) press('g', { ...ctrl, repeat })
  for (const repeat of [false, true]) press('z', { ...ctrl, repeat })
  expect(calls).toEqual(['createGroupFromSelection', 'undo', 'undo'])
})

test('Escape ends whatever is open or chosen, also in the folder', () => {
  // Several things are open at once, and a single Escape has to end them all.
  const { editor } = openEditor({ ...folder, ...oneNode, shortcutsOpen: true, modulePickerOpen: true, connectingFromWindowId: 'a' })
  press('Escape')
  expect(editor.get()).toMatchObject({
    selectedWindowId: null,
    shortcutsOpen: false,
    modulePickerOpen: false,
    connectingFromWindowId: null,
  })
})

// A prevented default alone does not tell whether Escape was used up. From a plain button the
// selection is still cleared; from within an open menu it stays.
test.each([
  { from: 'a button with a tooltip', html: '<button></button>', selected: null },
  { from: 'an open menu', html: '<div role="menu"><button></button></div>', selected: 'a' },
])('Escape that closes something at $from leaves $selected selected', async ({ html, selected }) => {
  const { editor } = openEditor(oneNode)
  const screen = await render(<div dangerouslySetInnerHTML={{ __html: html }} />)
  // Plays the part of a component that handles the key first and marks it as handled.
  screen.container.addEventListener('keydown', (event) => event.preventDefault())
  const event = new KeyboardEvent('keydown', { key: 'Escape', bubbles: true, cancelable: true })
  screen.container.querySelector('button')?.dispatchEvent(event)
  expect(editor.get().selectedWindowId).toBe(selected)
})

test('Escape closes a menu that opened below the pointer, and nothing else', async () => {
  const { editor } = openEditor(oneNode)
  const screen = await render(
    <ActionMenu openOn="hover">
      <ActionMenuTrigger>Edit</ActionMenuTrigger>
      <ActionMenuContent>
        <ActionMenuItem>Crop</ActionMenuItem>
      </ActionMenuContent>
    </ActionMenu>,
  )
  await screen.getByText('Edit').hover()
  await expect.element(screen.getByText('Crop')).toBeVisible()
  // The menu was opened by hovering, so the key goes to the body and not to an element inside the
  // menu. The first Escape may close only the menu; the second one clears the selection.
  press('Escape')
  await expect.element(screen.getByText('Crop')).not.toBeInTheDocument()
  expect(editor.get().selectedWindowId).toBe('a')
  press('Escape')
  expect(editor.get().selectedWindowId).toBeNull()
})

test('Ctrl+A marks no texts', () => {
  openEditor()
  // Taking the key keeps the browser from marking the whole page, and there is no action to
  // record.
  expect(press('a', ctrl)).toBe(true)
})

test('the other tool is on for as long as any of its keys is held', () => {
  const { editor } = openEditor()
  const isSwitched = () => editor.get().temporaryToolSwitchActive
  const hold = (code: string) => press(code, { code })
  // The key name is just the code here, except for Meta, which is reported as 'Meta' while its
  // code names the side.
  const release = (code: string) => press(code === 'MetaLeft' ? 'Meta' : code, { code }, 'keyup')
  expect(hold('Space')).toBe(true)
  hold('ShiftLeft')
  // ShiftLeft is still down, so letting go of one key must not end the switch.
  release('Space')
  expect(isSwitched()).toBe(true)
  release('ShiftLeft')
  expect(isSwitched()).toBe(false)

  hold('Space')
  // A window without focus gets no keyup, so a held key would otherwise leave the tool switched.
  window.dispatchEvent(new Event('blur'))
  expect(isSwitched()).toBe(false)
  // The system may have kept the release of the others to itself.
  hold('Space')
  release('MetaLeft')
  expect(isSwitched()).toBe(false)
  hold('Space')
  // Leaving the canvas for the folder view ends the switch too, although Space is still held.
  editor.set(folder)
  expect(isSwitched()).toBe(false)
})

// The container cancels pointerdown, as a drag surface may, and the focus has to leave the button
// all the same. Otherwise Space would press the button again.
test('a press on the canvas takes the focus from a button beside it', async () => {
  const { editor } = openEditor()
  const screen = await render(
    <>
      <button type="button">Shortcuts</button>
      <div ref={editor.containerRef} onPointerDown={(event) => event.preventDefault()}>
        Canvas
      </div>
    </>,
  )
  await userEvent.click(screen.getByRole('button'))
  await expect.element(screen.getByRole('button')).toHaveFocus()
  await userEvent.click(screen.getByText('Canvas'))
  await expect.element(screen.getByRole('button')).not.toHaveFocus()
})

test('keys belong to text fields, marked text, buttons and dialogs first', async () => {
  const { editor, calls } = openEditor(oneNode)
  // Hides the helper of the same name: in this test press counts clicks on the button, and the
  // keys come from userEvent.
  const press = vi.fn()
  const screen = await render(
    <main>
      <input aria-label="Name" />
      <p>Chapter one</p>
      <button type="button" onClick={press}>
        Add
      </button>
    </main>,
  )
  await userEvent.click(screen.getByRole('textbox'))
  // Letters, a space and Delete all belong to the field. With node a selected, a Delete that got
  // through would show up in calls.
  await userEvent.keyboard('vh {Delete}')
  await userEvent.tab()
  // On a focused button Space is a click, so it must not switch the tool as well.
  await userEvent.keyboard(' ')
  expect(press).toHaveBeenCalledOnce()
  expect(editor.get()).toMatchObject({ canvasToolMode: 'select', temporaryToolSwitchActive: false })

  // A button that was clicked keeps the focus.
  await userEvent.click(screen.getByRole('button'))
  await userEvent.keyboard('{Escape}[Space]')
  expect(press).toHaveBeenCalledTimes(2)
  // Selects the node again, so that the copy and delete keys below have something they could
  // wrongly act on.
  editor.set(oneNode)

  // With text marked on the page, Ctrl+C has to copy that text and not the selected node.
  getSelection()?.selectAllChildren(screen.getByText('Chapter one').element())
  await userEvent.keyboard('{Control>}c{/Control}')
  expect(calls).toEqual([])
  // The mark is removed so that it cannot influence the keys that follow.
  getSelection()?.removeAllRanges()

  const dialog = await render(
    <Dialog defaultOpen>
      <DialogContent aria-describedby={undefined}>
        <DialogTitle>Storyboard</DialogTitle>
      </DialogContent>
    </Dialog>,
    { wrapper: I18nProvider },
  )
  await expect.element(dialog.getByRole('dialog')).toBeVisible()
  // The dialog is open: Delete and h must not reach the canvas, and Escape closes the dialog
  // without clearing the selection.
  await userEvent.keyboard('{Delete}h{Escape}')
  expect(calls).toEqual([])
  expect(editor.get()).toMatchObject({ canvasToolMode: 'select', selectedWindowId: 'a' })
  await expect.element(dialog.getByRole('dialog')).not.toBeInTheDocument()
  // The same key works once the dialog is gone, which shows that it was the dialog that held it
  // back.
  await userEvent.keyboard('{Delete}')
  expect(calls).toEqual(['requestDeleteWindow'])
})

test('what was just confirmed can be undone while the dialog still fades', async () => {
  const { calls } = openEditor()
  await render(<main>Canvas</main>)
  const screen = await render(
    <AlertDialog defaultOpen>
      <AlertDialogContent aria-describedby={undefined}>
        <AlertDialogTitle>Delete this?</AlertDialogTitle>
        <AlertDialogAction>Delete</AlertDialogAction>
      </AlertDialogContent>
    </AlertDialog>,
  )
  await undoAsItCloses(calls, screen.getByRole('button', { name: 'Delete' }).element())
})

test('so can what was just done in a dialog, with the focus still in a text of it', async () => {
  const { calls } = openEditor()
  await render(<main>Canvas</main>)
  const screen = await render(
    <Dialog defaultOpen>
      <DialogContent className="dialog-fullscreen" aria-describedby={undefined}>
        <DialogTitle>Storyboard</DialogTitle>
        <input aria-label="Title" />
      </DialogContent>
    </Dialog>,
    { wrapper: I18nProvider },
  )
  // Puts the focus into the field, which remains in the page while the dialog closes and could
  // still claim Ctrl+Z.
  await userEvent.click(screen.getByRole('textbox'))
  await undoAsItCloses(calls, screen.getByRole('button', { name: 'Close' }).element())
  // The field is still there, so the undo did go through during the closing and not after it.
  expect(screen.getByRole('textbox').query()).not.toBeNull()
})

/** Pressed as soon as the dialog is closed, before anything else can pass the time. */
async function undoAsItCloses(calls: unknown[], closing: Element) {
  // While the dialog is open, the canvas must not undo anything.
  press('z', ctrl)
  expect(calls).toEqual([])
  // Looked up before the click, because the same element is watched and checked afterwards.
  const overlay = document.querySelector('.modal-overlay')!
  // The observer is set up before the click so that it cannot miss the change of data-state. It
  // reports in a microtask, which leaves the fading no time to finish.
  const closed = new Promise<void>((resolve) => {
    new MutationObserver((_, observer) => {
      observer.disconnect()
      resolve()
    }).observe(overlay, { attributeFilter: ['data-state'] })
  })
  ;(closing as HTMLElement).click()
  await closed
  // Guards the test itself: if the overlay had already been removed, the undo below would prove
  // nothing about a closing dialog.
  expect(overlay.isConnected).toBe(true)
  press('z', ctrl)
  expect(calls).toEqual(['undo'])
}

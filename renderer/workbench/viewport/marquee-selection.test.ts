/*
 * Drives an editor with real DOM events to check marquees, connections and drags from press to
 * release. The press is handed to the editor directly, while moves, releases and the wheel reach
 * it through the window listeners of followCanvasPointer. Each test opens its own editor and then
 * reads the resulting state.
 */
import type { PointerEvent } from 'react'
import { expect, onTestFinished, test } from 'vitest'
import type { CanvasNavigation } from '#canvas/canvas-navigator'
import { createSampleGroup, createSampleWindow } from '#schema/canvas/sample-canvas'
import { createTestEditor } from '../editor/test-editor'
import { followCanvasPointer } from './follow-canvas-pointer'

const node = (id: string, x: number) => createSampleWindow({ id, x, y: 0, width: 100, height: 100 })

/** An editor with a group of two nodes, and two others on their right. Its canvas begins 50 pixels from the window's left edge. */
function openEditor() {
  const members = [node('a', 0), node('b', 150)]
  const document = { windows: [...members, node('c', 400), node('d', 600)], groups: [createSampleGroup('group', members)] }
  // Node c starts out selected, so a case that expects nothing also proves that the old selection
  // was cleared.
  const editor = createTestEditor(document, { selectedWindowId: 'c' })
  const container = window.document.body.appendChild(window.document.createElement('div'))
  container.style.cssText = 'position: fixed; left: 50px; top: 0; width: 1000px; height: 800px'
  editor.containerRef.current = container
  const stop = followCanvasPointer(editor)
  // The listeners sit on the shared window. Left there, they would answer the events of the next
  // test as well.
  onTestFinished(() => {
    stop()
    container.remove()
  })
  return editor
}

/**
 * Takes canvas pixels and adds the 50 that the container is offset by, so the tests can reason
 * from the canvas's own corner.
 */
const at = (x: number, y: number) => ({ clientX: x + 50, clientY: y, bubbles: true })
/**
 * A button is held by default, because a move with no buttons ends the gesture.
 */
const send = (type: string, x: number, y: number, target: EventTarget = window, buttons = 1) =>
  target.dispatchEvent(new PointerEvent(type, { ...at(x, y), buttons }))

// Nodes c and d begin at x 400 and 600 and end at y 100, so 401 and 99 overlap them by one pixel.
// The group case reaches only x 280, past the right edge of b at 250, and still selects the group.
test.each([
  { name: 'a click', to: [302, 202], selection: {} },
  { name: 'a rectangle on empty canvas', to: [360, 300], selection: {} },
  { name: 'one that touches a node', to: [401, 50], selection: { selectedWindowId: 'c' } },
  { name: 'one that touches several', to: [700, 99], selection: { selectedWindowIds: ['c', 'd'] } },
  { name: 'one that touches a group from its other side', to: [280, 100], selection: { selectedGroupId: 'group' } },
  { name: 'one over all', to: [10, 10], from: [700, 200], selection: { selectedWindowIds: ['a', 'b', 'c', 'd'] } },
])('$name selects what it touches', ({ from = [300, 200], to, selection }) => {
  const editor = openEditor()
  // A plain mouse event will do: the handler reads only its position and prevents its default.
  editor.handleBlankPointerDown(new MouseEvent('pointerdown', at(from[0]!, from[1]!)) as unknown as PointerEvent<HTMLDivElement>)
  send('pointermove', 300, 210)
  expect(editor.get().marqueeSelection).toMatchObject({ startScreen: { x: from[0], y: from[1] }, currentScreen: { x: 300, y: 210 } })
  send('pointerup', to[0]!, to[1]!)
  const { selectedWindowId, selectedWindowIds, selectedGroupId, marqueeSelection } = editor.get()
  const nothing = { selectedWindowId: null, selectedWindowIds: [], selectedGroupId: null, marqueeSelection: null }
  expect({ selectedWindowId, selectedWindowIds, selectedGroupId, marqueeSelection }).toEqual({ ...nothing, ...selection })
})

test('a connection goes on after a release on the canvas, and ends anywhere else', () => {
  const editor = openEditor()
  editor.startConnection('c')
  const canvas = editor.containerRef.current!
  // Marks the container as the canvas root, where a release keeps the connection for the canvas to
  // finish.
  canvas.dataset.infiniteCanvasRoot = ''
  send('pointerup', 300, 200, canvas)
  // This press would clear the selection if no connection were being drawn.
  editor.handleBlankPointerDown(new MouseEvent('pointerdown', at(0, 0)) as unknown as PointerEvent<HTMLDivElement>)
  expect(editor.get()).toMatchObject({ connectingFromWindowId: 'c', marqueeSelection: null, selectedWindowId: 'c' })
  send('pointerup', 300, 200, document.body)
  expect(editor.get().connectingFromWindowId).toBeNull()
})

test('what is being drawn stays at the pointer when the wheel moves the canvas', async () => {
  const editor = openEditor()
  editor.startConnection('c')
  const getDisplayedViewport = () => ({ x: -200, y: 0, zoom: 0.5 })
  editor.canvasNavigationRef.current = { getDisplayedViewport } as CanvasNavigation
  window.dispatchEvent(new WheelEvent('wheel', at(300, 100)))
  // The canvas point is (300 + 200) / 0.5 = 1000 and 100 / 0.5 = 200. It is polled for because the
  // wheel is answered in the next frame.
  await expect.poll(() => editor.get().connectionDraftPoint).toEqual({ x: 1000, y: 200 })

  const menu = document.body.appendChild(document.createElement('div'))
  onTestFinished(() => menu.remove())
  menu.dataset.canvasContextMenu = ''
  // While the menu is open, the loose end stays where it was released.
  editor.handlePointerMove(at(700, 700))
  expect(editor.get().connectionDraftPoint).toEqual({ x: 1000, y: 200 })
})

test('a drag whose release nobody heard of ends with the next move', () => {
  const editor = openEditor()
  editor.startGroupDrag('group', new MouseEvent('pointerdown', at(0, 0)) as unknown as PointerEvent)
  send('pointermove', 10, 0)
  // No button is held, so this move only finishes the drag. Its position is ignored, and the node
  // stays at 10 instead of going to 500.
  send('pointermove', 500, 0, window, 0)
  expect(editor.get().draggingGroupId).toBeNull()
  expect(editor.documentRef.current.windows[0]?.x).toBe(10)
})

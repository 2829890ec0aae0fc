/*
 * Checks how the viewport moves: zooming, revealing, fitting and focusing through an editor, then
 * the geometry of focusing and visibility on its own. The editor tests subscribe to the store and
 * write down each state change as a few words, so a whole move can be compared as a list of
 * phases. A move is over when the last phase is empty, which is what the tests wait for.
 */
import { expect, onTestFinished, test } from 'vitest'
import { createSampleWindow } from '#schema/canvas/sample-canvas'
import { createTestEditor } from '../editor/test-editor'
import { focusCanvasViewport } from './focus-viewport'
import { isCanvasWindowVisibleInViewport } from './is-canvas-window-visible-in-viewport'

/**
 * The nodes stand in a row, 400 apart, and their ids are their indexes.
 */
const nodes = (count: number) => Array.from({ length: count }, (_, index) => createSampleWindow({ id: `${index}`, x: index * 400 }))

/** So many that they are moved as light cards. */
const MANY = 4500

/** An editor whose canvas is 1,000 by 800 pixels large. */
function openEditor(windowCount: number) {
  const editor = createTestEditor({ windows: nodes(windowCount) })
  // It has to be in the document to have a layout, since the view is measured from its client
  // size.
  const container = document.body.appendChild(document.createElement('div'))
  container.style.cssText = 'width: 1000px; height: 800px'
  onTestFinished(() => container.remove())
  editor.containerRef.current = container
  const phases: string[] = []
  editor.store.subscribe((state, before) => {
    const phase = [
      state.focusTransitioning && 'travelling',
      state.focusTransitionLightweight && 'light',
      state.focusTransitionSettling && 'settling',
      state.document.viewport !== before.document.viewport && 'moved',
    ]
    // A change that involves none of these is recorded as an empty string.
    phases.push(phase.filter(Boolean).join(' '))
  })
  return { editor, phases, viewport: () => editor.documentRef.current.viewport }
}

test('zooming keeps what is in the middle, within the limits', () => {
  const { editor, viewport } = openEditor(1)
  editor.setZoom(2)
  // The middle of the view is (500, 400), so x is 500 - 500 * 2 and y is 400 - 400 * 2.
  expect(viewport()).toEqual({ x: -500, y: -400, zoom: 2 })
  editor.setZoom(100)
  expect(viewport()).toEqual({ x: -1500, y: -1200, zoom: 4 })
  // Without a container there is no middle to keep, so only the zoom changes.
  editor.containerRef.current = null
  editor.setZoom(1)
  expect(viewport()).toEqual({ x: -1500, y: -1200, zoom: 1 })
})

test('revealing moves the view only for nodes that are outside it, and never zooms in', async () => {
  const { editor, phases, viewport } = openEditor(20)
  editor.updateViewport({ x: 100, y: 100, zoom: 0.5 })
  editor.revealWindows(['0', '1'])
  // The only entry comes from updateViewport, so revealing two nodes already in view changed
  // nothing.
  expect(phases).toEqual(['moved'])
  // Node 19 begins at 7600, which is 100 + 7600 * 0.5 = 3900 on a screen 1000 wide.
  editor.revealWindows(['19'])
  expect(viewport().zoom).toBe(0.5)
  expect(isCanvasWindowVisibleInViewport(editor.documentRef.current.windows[19]!, viewport(), 1000, 800)).toBe(true)
})

test.each([
  { name: 'a few nodes as they are', count: 3, expected: ['travelling', 'travelling moved', ''] },
  {
    name: 'many nodes as light cards',
    count: MANY,
    expected: ['travelling light', 'travelling light moved', 'travelling settling', ''],
  },
])('a move shows $name', async ({ count, expected }) => {
  const { editor, phases } = openEditor(count)
  editor.fitCanvasToContent()
  await expect.poll(() => phases.at(-1)).toBe('')
  expect(phases).toEqual(expected)
  expect(editor.get().focusTransitionRenderViewport).toBeNull()
})

// The two counts lie on either side of the 100 nodes up to which the target is drawn ahead.
test.each([
  { name: 'few nodes are drawn before the view sets out to them', count: 3, isDrawnAhead: true },
  { name: 'many nodes follow when it arrives', count: 300, isDrawnAhead: false },
])('$name', async ({ count, isDrawnAhead }) => {
  const { editor, phases, viewport } = openEditor(count)
  const start = viewport()
  editor.fitCanvasToContent()
  // The document holds the target as soon as the move begins, so the start had to be read before
  // it.
  expect(editor.get().focusTransitionRenderViewport).toEqual(isDrawnAhead ? viewport() : start)
  await expect.poll(() => phases.at(-1)).toBe('')
})

test('a move that is interrupted by a node that is gone still ends', async () => {
  const { editor, phases } = openEditor(MANY)
  editor.focusWindow('3')
  // The move must be under way first. A second focus in the same frame would cancel the first
  // before it set out.
  await expect.poll(() => phases).toContain('travelling light')
  editor.focusWindow('gone')
  await expect.poll(() => phases.at(-1)).toBe('')
})

test('an empty canvas is back at its beginning at once', () => {
  const { editor, phases, viewport } = openEditor(0)
  editor.fitCanvasToContent()
  expect(viewport()).toEqual({ x: 320, y: 160, zoom: 1 })
  expect(phases).not.toContain('travelling')
})

const box = (width: number, height: number) => ({ x: 100, y: 100, width, height })
// With no panel, 144 above and 32 below leave 624 of 800 pixels, whose middle is 456. A panel of
// 172 takes 16 + 172 + 72 = 260 below, which leaves 396 around 342. A panel of 700 leaves nothing,
// so the least height of 260 applies. At a height of 300 the strip is 300 - 88 - 16 = 196, around
// 186.
test.each([
  { name: 'a small node is enlarged a little', node: box(100, 100), panel: 0, zoom: 1.45, middle: 456 },
  { name: 'a large one stays readable', node: box(4000, 3000), panel: 0, zoom: 0.55, middle: 456 },
  { name: 'a panel keeps its room', node: box(400, 396), panel: 172, zoom: 1, middle: 342 },
  { name: 'a low window keeps some for the node', node: box(100, 260), panel: 700, zoom: 1, middle: 274 },
  { name: 'a node stands wholly above a panel of half the window', node: box(400, 196), panel: 0, height: 300, zoom: 1, middle: 186 },
])('$name', ({ node, panel, height = 800, zoom, middle }) => {
  const viewport = focusCanvasViewport(node, { width: 1000, height }, panel)
  expect(viewport.zoom).toBe(zoom)
  expect(viewport.x + (node.x + node.width / 2) * zoom).toBeCloseTo(500)
  expect(viewport.y + (node.y + node.height / 2) * zoom).toBeCloseTo(middle)
})

test('a node that only touches the edge of the screen is not on it', () => {
  const isVisible = (x: number) =>
    isCanvasWindowVisibleInViewport({ x, y: 0, width: 100, height: 100 }, { x: 50, y: 0, zoom: 0.5 }, 200, 200)
  // At -200 the right edge lands on 50 - 100 * 0.5 = 0, and at 300 the left edge on 50 + 300 * 0.5
  // = 200. Both only touch the screen, while one unit further in shows half a pixel.
  expect([-200, -199, 299, 300].map(isVisible)).toEqual([false, true, true, false])
})

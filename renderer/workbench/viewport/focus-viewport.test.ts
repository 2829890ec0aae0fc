/*
 * Checks where nodes land on a 1440 by 900 screen once they are fitted or revealed, by turning the
 * returned viewport back into screen positions.
 */
import { expect, test } from 'vitest'
import { toScreen } from '#interface-rules/canvas/canvas-viewport'
import { fitCanvasViewport, revealCanvasViewport } from './focus-viewport'

const view = { width: 1440, height: 900 }
const start = { x: 0, y: 0, zoom: 1 }
const node = { x: 0, y: 0, width: 569, height: 320 }
/**
 * Three rows of two, so index 4 is the left clip of the bottom row, from y 800 to 1120.
 */
const grid = [0, 1, 2].flatMap((row) => [0, 1].map((column) => ({ ...node, x: column * 600, y: row * 400 })))

test.each([
  { name: 'one clip', windows: [node], selected: undefined },
  { name: 'a clip at the foot of several', windows: grid, selected: { node: grid[4]!, panelHeight: 250 } },
])('a fitted view of $name has room for its bar and its panel', ({ windows, selected }) => {
  const { y, zoom } = fitCanvasViewport(windows, view, start, [], selected)
  const { y: top, height } = selected?.node ?? node
  expect(y).toBeGreaterThanOrEqual(144)
  // The toolbar and the least panel leave 612 pixels. An open panel of 250 makes the fit reserve
  // more than that.
  expect(y + (top + height) * zoom).toBeLessThanOrEqual(900 - 72 - 216)
})

test.each([
  { name: 'a node behind it', nodes: [{ ...node, x: 400, y: 500 }] },
  { name: 'a node outside the view', nodes: [{ ...node, x: 4000, y: 3000 }] },
  { name: 'clips of which one is behind it', nodes: grid },
])('$name is revealed above the assistant’s panel', ({ nodes }) => {
  const panel = { x: 380, y: 356, width: 680, height: 455 }
  const shown = revealCanvasViewport(nodes, view, start, [], panel)!
  expect(shown.zoom).toBeLessThanOrEqual(1)
  for (const { y, height } of nodes.map((box) => toScreen(box, shown))) {
    expect(y).toBeGreaterThanOrEqual(80)
    expect(y + height).toBeLessThanOrEqual(panel.y)
  }
  // Asked again from the place it gave, it must find nothing to move, or repeated calls would keep
  // shifting the view.
  expect(revealCanvasViewport(nodes, view, shown, [], panel)).toBeUndefined()
})

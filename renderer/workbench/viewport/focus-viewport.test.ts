import { expect, test } from 'vitest'
import { fitCanvasViewport } from './focus-viewport'

const view = { width: 1440, height: 900 }
const start = { x: 0, y: 0, zoom: 1 }
const node = { x: 0, y: 0, width: 569, height: 320 }
const grid = [0, 1, 2].flatMap((row) => [0, 1].map((column) => ({ ...node, x: column * 600, y: row * 400 })))

test.each([
  { name: 'one clip', windows: [node], selected: undefined },
  { name: 'a clip at the foot of several', windows: grid, selected: { node: grid[4]!, panelHeight: 250 } },
])('a fitted view of $name has room for its bar and its panel', ({ windows, selected }) => {
  const { y, zoom } = fitCanvasViewport(windows, view, start, [], selected)
  const { y: top, height } = selected?.node ?? node
  expect(y).toBeGreaterThanOrEqual(144)
  expect(y + (top + height) * zoom).toBeLessThanOrEqual(900 - 72 - 216)
})

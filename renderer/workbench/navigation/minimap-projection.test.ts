/*
 * Checks the arithmetic between canvas, minimap and screen on plain numbers, without rendering.
 * Most expectations follow from one chain: nodes and visible part are joined, widened by 4 % of
 * the longer side, and fitted into the map less 10 pixels at each edge. The others go back from a
 * point of the map, or from a new zoom, to a viewport.
 */
import { expect, test } from 'vitest'
import {
  centerCanvasViewportFromMinimapPoint,
  createCanvasMinimapLayoutResolver,
  createCanvasMinimapProjectionResolver,
  getCanvasMinimapProjectionTransform,
  zoomCanvasViewportAtCenter,
} from './minimap-projection'

const box = (x: number, y: number) => ({ id: `${x}`, type: 'script', x, y, width: 100, height: 100 })
const SCREEN = { width: 1000, height: 500 }
const MAP = { width: 200, height: 120 }

test('the map holds nodes and screen, however far apart, in its middle', () => {
  const map = createCanvasMinimapProjectionResolver([box(9900, 200)])({ x: 0, y: 0, zoom: 1 }, SCREEN, MAP)
  // Joined, the node and the screen reach from 0 to 10000 and from 0 to 500. The margin is 4 % of
  // 10000, so 400 on every side, also above and below.
  expect(map.bounds).toEqual({ left: -400, top: -400, width: 10_800, height: 1300 })
  // The width decides: 180 / 10800 is about 0.017, while the height would allow 100 / 1300, about
  // 0.077.
  expect(map.scale).toBeCloseTo(180 / 10_800)
  expect(map.offsetX).toBeCloseTo(10)
  expect(map.offsetY).toBeCloseTo((120 - 1300 * map.scale) / 2)
  expect(map.viewportRect.width).toBeCloseTo(1000 * map.scale)
})

test('without nodes the map shows the screen alone', () => {
  const { bounds } = createCanvasMinimapProjectionResolver([])({ x: -100, y: 0, zoom: 0.5 }, SCREEN, MAP)
  // At zoom 0.5 the screen covers 2000 × 1000 units from x = 200, and 4 % of 2000 is 80.
  expect(bounds).toEqual({ left: 200 - 80, top: -80, width: 2160, height: 1160 })
})

test('what was drawn for one view moves to where another view has it', () => {
  const resolve = createCanvasMinimapLayoutResolver([box(300, 200), box(5000, 100)])
  const drawn = resolve({ x: 0, y: 0, zoom: 1 }, SCREEN, MAP)
  // Shows far more of the canvas than the first view, so the rectangles are worked out anew and
  // not taken over from it.
  const shown = resolve({ x: 4000, y: 900, zoom: 0.3 }, SCREEN, MAP)
  const { x, y, scale } = getCanvasMinimapProjectionTransform(drawn, shown)
  for (const [index, rect] of drawn.nodeRects.entries()) {
    expect(rect.left * scale + x).toBeCloseTo(shown.nodeRects[index]!.left)
    expect(rect.top * scale + y).toBeCloseTo(shown.nodeRects[index]!.top)
  }
})

test('a press beside the map goes to its edge', () => {
  const viewport = { x: 0, y: 0, zoom: 2 }
  const map = createCanvasMinimapProjectionResolver([])(viewport, SCREEN, MAP)
  const { left, top, width, height } = map.bounds
  const go = (x: number, y: number) => centerCanvasViewportFromMinimapPoint(map, { x, y }, viewport, SCREEN)
  // The screen covers 500 × 250 units and the margin is 20, so left and top are −20. The press
  // falls outside and is clamped to that corner, which gives x = 540 and y = 290.
  expect(go(0, 0)).toEqual({ x: 500 - left * 2, y: 250 - top * 2, zoom: 2 })
  const corner = go(500, 500)
  expect(corner.x).toBeCloseTo(500 - (left + width) * 2)
  expect(corner.y).toBeCloseTo(250 - (top + height) * 2)
})

test('zooming keeps the middle of the screen and stays within the limits', () => {
  // The middle, 500, 250, shows world point 400, 200. At zoom 2 that needs x = 500 − 800 and y =
  // 250 − 400.
  expect(zoomCanvasViewportAtCenter({ x: 100, y: 50, zoom: 1 }, 2, SCREEN)).toEqual({ x: -300, y: -150, zoom: 2 })
  // A zoom of 0 has to be caught, because the visible part is found by dividing by the zoom.
  expect(zoomCanvasViewportAtCenter({ x: 0, y: 0, zoom: 1 }, 0, SCREEN).zoom).toBe(0.05)
})

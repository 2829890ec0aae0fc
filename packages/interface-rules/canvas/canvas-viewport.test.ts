import { expect, test } from 'vitest'
import { rectsIntersect } from '../layout/canvas-selection'
import { fitCanvasViewportToWindows, isValidCanvasViewport, maxCanvasOffset, normalizeCanvasViewport, toScreen } from './canvas-viewport'
import { readLegacyDocument } from './legacy-document'
import { fitSizeToAspectRatio, getCanvasMediaDisplaySize } from '#schema/canvas/media-display-size'

const start = { x: 0, y: 0, zoom: 1 }

test('reads a viewport from whatever is stored', () => {
  expect(normalizeCanvasViewport({ zoom: '2' }, { x: 5, y: Infinity, zoom: 1 })).toEqual({ x: 5, y: 0, zoom: 1 })
  expect(normalizeCanvasViewport({ x: 1e12, y: -7, zoom: 90 }, start)).toEqual({ x: maxCanvasOffset, y: -7, zoom: 4 })
  expect([start, { ...start, zoom: 0 }, { x: 0, zoom: 1 }, null].map(isValidCanvasViewport)).toEqual([true, false, false, false])
})

test('fits a canvas into the view', () => {
  const view = { width: 1000, height: 800 }
  expect(fitCanvasViewportToWindows([{ x: 0, y: 0, width: 100, height: 100 }], view, start)).toEqual({ x: 430, y: 357, zoom: 1.4 })
  const wide = fitCanvasViewportToWindows([{ x: -1000, y: 0, width: 1640, height: 10 }], view, start)
  expect(wide).toEqual({ x: 590, y: 424.5, zoom: 0.5 })
  expect(fitCanvasViewportToWindows([], view, { x: 3, y: 4, zoom: 0 })).toEqual({ x: 3, y: 4, zoom: 0.05 })
  expect(fitCanvasViewportToWindows([{ x: NaN, y: 0, width: 1, height: 1 }], view, start)).toEqual(start)
})

test('shows no node behind the minimap', () => {
  const view = { width: 1440, height: 900 }
  const minimap = { x: 80, y: 714, width: 196, height: 118 }
  const nodes = [0, 1000, 2000].map((y) => ({ x: 0, y, width: 4000, height: 600 }))
  const fit = (covers: (typeof minimap)[]) => fitCanvasViewportToWindows(nodes, view, start, covers)
  const isHidden = (viewport: typeof start) => nodes.map((node) => toScreen(node, viewport)).some((node) => rectsIntersect(node, minimap))
  expect([isHidden(fit([])), isHidden(fit([minimap]))]).toEqual([true, false])
  // Where it is in nobody's way, the canvas is shown as large as without it.
  expect(fit([{ ...minimap, y: 5000 }])).toEqual(fit([]))
})

test('sizes media nodes by what they show', () => {
  const sizes = [
    [getCanvasMediaDisplaySize(1280, 720, 'video'), { width: 569, height: 320 }],
    [getCanvasMediaDisplaySize(720, 1280, 'image'), { width: 320, height: 569 }],
    [getCanvasMediaDisplaySize(64, 64, 'image'), { width: 240, height: 240 }],
    [getCanvasMediaDisplaySize(9000, 900, 'image'), { width: 960, height: 96 }],
    [getCanvasMediaDisplaySize(1280, 0, 'video'), undefined],
    [fitSizeToAspectRatio(569, 320, 9 / 16, { width: 320, height: 180 }), { width: 320, height: 569 }],
    [fitSizeToAspectRatio(569, 320, 21 / 9, { width: 320, height: 180 }), { width: 652, height: 279 }],
    [fitSizeToAspectRatio(100, 100, 0, { width: 220, height: 160 }), { width: 220, height: 220 }],
  ]
  for (const [size, expected] of sizes) expect(size).toEqual(expected)
})

test('finds the document of an older version in the storage of the browser', () => {
  const read = (text: string | null) => readLegacyDocument('solo', 'key', () => text)
  expect(read('{"id":"old","title":"Rain","windows":[],"mode":"collaboration"}')).toMatchObject({ id: 'old', mode: 'solo', groups: [] })
  expect([read(null), read(''), read('{'), read('{"windows":4}'), readLegacyDocument('solo', '', () => '{"windows":[]}')]).toEqual(
    Array.from({ length: 5 }),
  )
})

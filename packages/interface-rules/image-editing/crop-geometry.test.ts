/*
 * Pins down the crop rectangle's arithmetic on an image of 1600 × 900, mostly at its limits:
 * edges, the one-pixel minimum, ties and very small boxes.
 */
import { expect, test } from 'vitest'
import { createImageCropRect, moveImageCropRect, resizeImageCropRect, resolveCropPointerAction, roundImageCropRect } from './crop-geometry'

const IMAGE = { width: 1600, height: 900 }
const rect = (x: number, y: number, width: number, height: number) => ({ x, y, width, height })

test('a new rectangle is as large as its ratio allows, and stays inside when it is moved', () => {
  // The full height of 900 gives a width of 900 × 9 / 16 = 506.25, and half of the rest, 546.875,
  // lies on each side.
  expect(createImageCropRect(IMAGE, '9:16')).toEqual(rect(546.875, 0, 506.25, 900))
  expect(createImageCropRect(IMAGE, '1:1', { x: 10, y: 10 })).toEqual(rect(0, 0, 900, 900))
  expect(moveImageCropRect(rect(0, 0, 900, 900), { x: 5000, y: 5 }, IMAGE)).toEqual(rect(700, 0, 900, 900))
})

// In the tie, the drag asks for 250 × 210. Squares of 250 and of 210 are equally far from that,
// and the width wins. In the case without room, the middle lies 90 below the top, so the height
// can't pass 180.
test.each([
  ['never flips', 'free', 'w', rect(100, 100, 200, 200), [500, 40], rect(299, 100, 1, 200)],
  ['follows the width on a tie', '1:1', 'se', rect(100, 100, 200, 200), [50, 10], rect(100, 100, 250, 250)],
  ['stops at the edge in its ratio', '1:1', 'nw', rect(300, 100, 200, 200), [-900, -900], rect(200, 0, 300, 300)],
  ['grows around its middle', '16:9', 'e', rect(400, 225, 800, 450), [400, 0], rect(400, 112.5, 1200, 675)],
  ['has no room at the top', '16:9', 'e', rect(400, 0, 320, 180), [400, 0], rect(400, 0, 320, 180)],
  ['grows upward', '1:1', 'n', rect(400, 400, 200, 200), [0, -100], rect(350, 300, 300, 300)],
] as const)('a dragged rectangle %s', (_name, ratio, handle, start, [x, y], expected) => {
  expect(resizeImageCropRect(start, handle, { x, y }, IMAGE, ratio)).toEqual(expected)
})

test('rounding never leaves the image', () => {
  expect(roundImageCropRect(rect(10.5, 899.7, 1589.5, 0.3), IMAGE)).toEqual(rect(11, 899, 1589, 1))
})

// A side of 6 gets zones of 4 that overlap, so these cases fix which edge wins.
test.each([
  [50, 50, 100, 100, 'move'],
  [95, 5, 100, 100, 'ne'],
  [3, 50, 6, 100, 'e'],
  [3, 3, 6, 6, 'nw'],
  [6, 6, 6, 6, 'se'],
])('a press at %i, %i on a box of %i × %i is "%s"', (x, y, width, height, action) => {
  expect(resolveCropPointerAction({ x, y }, rect(0, 0, width, height))).toBe(action)
})

/*
 * Runs `resizeWindow` on one box with a table of drags: `by` is the travel in x and y, `expected`
 * lists x, y, width and height.
 */
import { expect, test } from 'vitest'
import { resizeWindow } from './resize-window'

const box = { x: 100, y: 50, width: 400, height: 300 }
const wide = { mode: 'aspect-ratio', aspectRatio: 16 / 9 } as const

/**
 * The least size here is 220 by 160. Dragged past it from the top left, the box ends at x = 100 +
 * 400 - 220 = 280 and y = 50 + 300 - 160 = 190.
 */
const cases = [
  { name: 'grows freely', corner: 'bottom-right', by: [40, 10], constraint: { mode: 'free' }, expected: [100, 50, 440, 310] },
  {
    name: 'stops at the least size',
    corner: 'bottom-right',
    by: [-900, -900],
    constraint: { mode: 'free' },
    expected: [100, 50, 220, 160],
  },
  {
    name: 'keeps the right and bottom edges',
    corner: 'top-left',
    by: [900, 900],
    constraint: { mode: 'free' },
    expected: [280, 190, 220, 160],
  },
  { name: 'keeps the ratio at the least size', corner: 'bottom-right', by: [-390, 5], constraint: wide, expected: [100, 50, 284.44, 160] },
  { name: 'lets the height lead', corner: 'bottom-right', by: [5, 60], constraint: wide, expected: [100, 50, 640, 360] },
  {
    name: 'reads a useless ratio as a square',
    corner: 'bottom-right',
    by: [100, 0],
    constraint: { ...wide, aspectRatio: 0 },
    expected: [100, 50, 500, 500],
  },
] as const
for (const { name, corner, by, constraint, expected } of cases) {
  test(name, () => {
    const { x, y, width, height } = resizeWindow(box, corner, { x: by[0], y: by[1] }, constraint)
    // Two decimals, as 284.44 is 160 * 16 / 9 rounded. A missing expectation becomes NaN, which
    // fails.
    for (const [index, value] of [x, y, width, height].entries()) expect(value).toBeCloseTo(expected[index] ?? Number.NaN, 2)
  })
}

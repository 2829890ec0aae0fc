/*
 * Runs the placement through a table of cases in a window of 1000 by 700, with a menu of 200 by
 * 300 unless a case says otherwise.
 */
import { expect, test } from 'vitest'
import { resolveViewportAwareMenuPosition } from './resolve-viewport-aware-menu-position'

/**
 * At x 990 the menu would end at 1198 with its margin, so it flips to 990 - 200 = 790. A width of
 * 980 flips to -880 and is held at 8.
 */
const cases = [
  { name: 'opens to the lower right', anchor: { x: 100, y: 50 }, expected: { left: 100, top: 50 } },
  { name: 'opens to the left near the right edge', anchor: { x: 990, y: 50 }, expected: { left: 790, top: 50 } },
  { name: 'opens above near the bottom', anchor: { x: 100, y: 600 }, expected: { left: 100, top: 300 } },
  { name: 'keeps clear of the edges', anchor: { x: 100, y: 250 }, menu: { width: 980, height: 300 }, expected: { left: 8, top: 250 } },
  {
    name: 'begins at the edge when it is too large',
    anchor: { x: 500, y: 500 },
    menu: { width: 1200, height: 900 },
    expected: { left: 8, top: 8 },
  },
]
for (const { name, anchor, menu = { width: 200, height: 300 }, expected } of cases) {
  test(name, () => expect(resolveViewportAwareMenuPosition(anchor, menu, { width: 1000, height: 700 })).toEqual(expected))
}

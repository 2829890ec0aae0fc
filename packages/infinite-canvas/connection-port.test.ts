/*
 * Checks the height and the lean that placeConnectionPort answers for nodes of two heights, with
 * one generated test per row.
 */
import { expect, test } from 'vitest'
import { placeConnectionPort } from './connection-port'

/**
 * At height 100 the travel is 50 − 44 = 6, so y stays within 44 to 56.
 */
const cases = [
  { name: 'a low node holds its ports near the middle', at: [10, 0], size: [300, 100], expected: { side: 'left', x: 0, y: 44 } },
  { name: 'a high node lets them travel', at: [290, 600], size: [300, 600], expected: { side: 'right', x: 0, y: 380 } },
  { name: 'a port leans towards a pointer beside the node', at: [-100, 50], size: [300, 100], expected: { side: 'left', x: -44, y: 50 } },
  { name: 'and less so near the edge', at: [320, 50], size: [300, 100], expected: { side: 'right', x: 9, y: 50 } },
]
for (const { name, at, size, expected } of cases) {
  test(name, () => {
    const [x = 0, y = 0] = at
    const [width = 0, height = 0] = size
    expect(placeConnectionPort({ x, y }, { width, height })).toEqual(expected)
  })
}

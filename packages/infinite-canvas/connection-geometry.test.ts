/*
 * Checks the curve's middle for ends ahead of, on and behind the start, and the exact loop of a
 * short backward connection.
 */
import { expect, test } from 'vitest'
import { BACKWARD_CURVATURE_MIN, getConnectionGeometry } from './connection-geometry'

const start = { x: 100, y: 40 }

for (const end of [
  { x: 900, y: 640 },
  { x: 100, y: 40 },
  { x: -700, y: -60 },
]) {
  test(`a curve to ${end.x}, ${end.y} has its middle half way`, () => {
    const { midPoint } = getConnectionGeometry(start, end)
    expect(midPoint.x).toBeCloseTo((start.x + end.x) / 2)
    expect(midPoint.y).toBeCloseTo((start.y + end.y) / 2)
  })
}

test('a connection to a node behind the source loops out on both sides', () => {
  // Half of the 40 units back is 20, so the minimum of 140 applies: 100 + 140 = 240 and 60 − 140 =
  // −80.
  const geometry = getConnectionGeometry(start, { x: 60, y: 400 })
  expect(geometry.maxX - start.x).toBe(BACKWARD_CURVATURE_MIN)
  expect(60 - geometry.minX).toBe(BACKWARD_CURVATURE_MIN)
  expect(geometry.path).toBe('M100 40C240 40 -80 400 60 400')
})

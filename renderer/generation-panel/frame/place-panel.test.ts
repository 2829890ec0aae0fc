import { expect, test } from 'vitest'
import { placePanel } from './place-panel'

test.each([
  { name: 'below a node that leaves it room', y: 200, zoom: 1, isAbove: false },
  { name: 'over the foot of a large node', y: 300, zoom: 1, isAbove: false },
  { name: 'above a small node at the foot of the window', y: 530, zoom: 0.2, isAbove: true },
  { name: 'above where it is lower than wanted, but lies on no node', y: 400, zoom: 0.55, least: 180, isAbove: true },
  { name: 'below where there is no room above, either', y: 530, zoom: 0.2, least: 420, isAbove: false },
])('a panel stands $name', ({ y, zoom, least = 220, isAbove }) => {
  const place = placePanel({ x: 0, y: 0, width: 569, height: 320 }, { y, zoom }, { wanted: Math.max(least, 260), least }, 720)
  expect(place.isAbove).toBe(isAbove)
  if (isAbove) expect(place.top).toBeLessThan(y)
  else expect(place.top).toBeGreaterThan(y + 320 * zoom)
})

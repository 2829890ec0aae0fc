/*
 * Checks the snapping of a 100 by 100 box at the origin that is proposed at another place: how far
 * an alignment reaches, what the guides span, and which box wins a tie.
 */
import { expect, test } from 'vitest'
import { resolveCanvasBoundsSnap } from './resolve-canvas-bounds-snap'

const box = (x: number, y: number, width = 100, height = 100) => ({ x, y, width, height })
const options = { threshold: 8, guidePadding: 420 }

/**
 * The other box starts at x = 300, so 308 is exactly the threshold of 8 away. A threshold of -4
 * counts as 0, which leaves 301 alone.
 */
const reaches = [
  { name: 'takes an alignment at the threshold', x: 308, expected: 300, guides: 1 },
  { name: 'leaves one beyond it', x: 308.5, expected: 308.5, guides: 0 },
  { name: 'shows an exact alignment', x: 300, expected: 300, guides: 1 },
  { name: 'takes only exact alignments below zero', x: 301, expected: 301, guides: 0, threshold: -4 },
]
for (const { name, x, expected, guides, threshold = 8 } of reaches) {
  test(name, () => {
    const result = resolveCanvasBoundsSnap(box(0, 0), { x, y: 1000 }, [box(300, 0, 400, 120)], { ...options, threshold })
    expect(result.position).toEqual({ x: expected, y: 1000 })
    expect(result.guides).toHaveLength(guides)
  })
}

// In x the left box is 3 away, in y the upper one is 6 away; on its other axis each is far beyond
// the threshold.
test('snaps to one box on each axis, and the guides span the boxes where they end up', () => {
  const [left, above] = [box(3, 700), box(900, 206)]
  const result = resolveCanvasBoundsSnap(box(0, 0), { x: 0, y: 200 }, [left, above], options)
  expect(result.position).toEqual({ x: 3, y: 206 })
  expect(result.guides).toEqual([
    { axis: 'x', position: 3, start: 200 - 420, end: 800 + 420 },
    { axis: 'y', position: 206, start: 0 - 420, end: 1000 + 420 },
  ])
})

// Both are 5 away, and only a strictly smaller distance replaces the one already found.
test('of two equally close boxes the earlier one wins', () => {
  const [lower, higher] = [box(-5, 2000), box(5, 3000)]
  const snapTo = (boxes: ReturnType<typeof box>[]) => resolveCanvasBoundsSnap(box(0, 0), { x: 0, y: 0 }, boxes, options).position.x
  expect(snapTo([lower, higher])).toBe(-5)
  expect(snapTo([higher, lower])).toBe(5)
})

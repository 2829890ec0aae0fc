/*
 * Drops text files one after another and checks only where they land, first in an empty project
 * and then below 1200 clips. A place depends on what is there already, so each new node joins the
 * others before the next is made.
 */
import { expect, test } from 'vitest'
import { createFileNode } from './file-nodes'
import type { StoredNode } from './node-content'

const drop = (others: StoredNode[]) => {
  const text = { kind: 'text', text: 'Rain', blobHash: '' } as unknown as Parameters<typeof createFileNode>[0]
  return createFileNode(text, 'Rain.md', { id: `n${others.length}`, title: 'Rain', others })
}
const dropAll = (count: number, nodes: StoredNode[] = []): StoredNode[] =>
  count === 0 ? nodes : dropAll(count - 1, [...nodes, drop(nodes)])
const placesOf = (nodes: StoredNode[]) => nodes.map(({ x, y }) => [x, y])

test('files that are dropped into an empty project stand in rows of four', () => {
  expect(placesOf(dropAll(6))).toEqual([
    [0, 0],
    [620, 0],
    [1240, 0],
    [1860, 0],
    [0, 370],
    [620, 370],
  ])
})

test('however many nodes there are, a new file lies next to the lowest of them', () => {
  const clips = Array.from({ length: 1200 }, (_, index) => {
    const [column, row] = [index % 40, Math.floor(index / 40)]
    return { id: `clip ${index}`, type: 'video-generation', x: column * 600 - 5000, y: row * 400, width: 569, height: 320 } as StoredNode
  })
  // The clips fill 30 rows of 40, so the lowest row starts at 29 * 400 = 11600 and ends at 11920.
  // All four columns tried there are covered, which sends the first text to 11970 and the fifth to
  // 12340.
  const bottom = 29 * 400 + 320
  expect(placesOf(dropAll(5, clips)).slice(1200)).toEqual(
    [-5000, -4380, -3760, -3140, -5000].map((x, i) => [x, bottom + (i < 4 ? 50 : 420)]),
  )
})

/*
 * Checks that a selected node gets its content at once while hundreds of others wait for their
 * turns.
 */
import { expect, test } from 'vitest'
import { createSampleWindow } from '#schema/canvas/sample-canvas'
import { renderNodes } from '../test-nodes'

test('of hundreds of nodes the one in use is drawn with what it holds at once, and the others follow', async () => {
  // Twenty nodes to a row: number 319 lands in column 19 and row 15, at x 1140 and y 750, the far
  // corner of the grid.
  const place = (at: number) => ({ x: (at % 20) * 60, y: Math.floor(at / 20) * 50, width: 50, height: 40 })
  const nodes = Array.from({ length: 320 }, (_, at) => createSampleWindow({ id: `${at}`, data: { text: 'Rain' }, ...place(at) }))
  const { screen } = await renderNodes(nodes, { selectedWindowId: '319' })
  const filled = () => [...screen.container.querySelectorAll<HTMLElement>('[data-canvas-window]:has(.canvas-node-title)')]
  expect(filled().map(({ dataset }) => dataset.nodeId)).toContain('319')
  expect(filled().length).toBeLessThan(320)
  await expect.poll(() => filled().length).toBe(320)
})

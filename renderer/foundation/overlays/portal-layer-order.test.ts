/*
 * Checks when a surface gets a new layer and how a layer becomes a z-index.
 */
import { expect, test } from 'vitest'
import { getPortalLayerZIndex, PortalLayerOrder } from './portal-layer-order'

test('a surface takes a layer at first and a higher one whenever it opens, but none while it stays open', () => {
  const order = new PortalLayerOrder()
  const closed = order.resolve({ active: false }, false)
  const other = order.resolve({ active: false }, true)
  const opened = order.resolve(closed, true)
  const stillOpen = order.resolve(opened, true)
  // Closing keeps layer 2; only opening again takes the next one, 3.
  const reopened = order.resolve(order.resolve(stillOpen, false), true)
  expect([closed, other, opened, stillOpen, reopened].map((layer) => layer.layerIndex)).toEqual([0, 1, 2, 2, 3])
  // Layer 3 at offset 1 gives 1000 + 10 * 3 + 1 = 1031.
  expect([getPortalLayerZIndex(0), getPortalLayerZIndex(3, 1)]).toEqual([1000, 1031])
})

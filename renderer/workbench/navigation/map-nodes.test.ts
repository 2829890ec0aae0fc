/*
 * Checks when the selector for the minimap returns the list it already had and when it takes a new
 * one. One selector goes through all the states in turn, so each expectation depends on the calls
 * before it.
 */
import { expect, test } from 'vitest'
import { createSampleDocument, createSampleWindow } from '#schema/canvas/sample-canvas'
import type { EditorState } from '../editor/editor-state'
import { createMapNodesSelector } from './map-nodes'

/**
 * Builds new window objects on every call, so an unchanged result can't come from comparing the
 * windows by identity.
 */
const stateOf = (count: number, first: object, gesture: EditorState['activeWindowGesture'] = null) => {
  const windows = Array.from({ length: count }, (_, index) => createSampleWindow({ id: `node-${index}`, ...(index === 0 && first) }))
  return { document: createSampleDocument(windows), activeWindowGesture: gesture } as EditorState
}
const dragging = { windowId: 'node-0', kind: 'drag' } as const

test('the map is drawn anew when a node has another place, and of many nodes when the drag has ended', () => {
  const select = createMapNodesSelector()
  const opened = select(stateOf(400, {}))
  expect(select(stateOf(400, { data: { text: 'Rain' } }))).toBe(opened)
  // Waits: a drag is on, 400 is more than 300, and the count is the same.
  expect(select(stateOf(400, { x: 50 }, dragging))).toBe(opened)
  expect(select(stateOf(400, { x: 50 }))[0]).toMatchObject({ x: 50 })
  // A changed count doesn't wait, even during a drag.
  expect(select(stateOf(399, { x: 70 }, dragging))).toHaveLength(399)
  expect(select(stateOf(9, { x: 90 }, dragging))[0]).toMatchObject({ x: 90 })
  // Nine nodes before and after, so here only the limit of 300 lets the move through.
  expect(select(stateOf(9, { x: 99 }, dragging))[0]).toMatchObject({ x: 99 })
})

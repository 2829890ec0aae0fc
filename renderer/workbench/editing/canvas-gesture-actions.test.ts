/*
 * Checks moving nodes through a test editor: how drags divide into undo steps, and how a group and
 * snapping limit where a node can go. The tests call the editor's actions directly and read
 * positions back from its document.
 */
import { expect, test } from 'vitest'
import { createSampleGroup, createSampleWindow } from '#schema/canvas/sample-canvas'
import { createTestEditor } from '../editor/test-editor'

/**
 * The fixed size of 100 by 100 makes edges easy to work out: a node at x 300 spans 300 to 400.
 */
const node = (id: string, x: number, y = 0) => createSampleWindow({ id, x, y, width: 100, height: 100 })

test('a drag is one undo step, and the next one another', () => {
  const editor = createTestEditor({ windows: [node('a', 0)] })
  const place = () => editor.documentRef.current.windows[0]?.x
  for (const x of [50, 100]) {
    editor.handleWindowGestureStart('a', 'drag')
    // The first drag passes 48, 49 and 50, the second 98, 99 and 100, yet a single undo has to
    // lead from 100 back to 50.
    for (const step of [-2, -1, 0]) editor.moveWindow('a', { x: x + step, y: 0 })
    editor.handleWindowGestureEnd('a', 'drag')
  }
  editor.undo()
  expect(place()).toBe(50)
  editor.undo()
  expect(place()).toBe(0)
})

test('members stay inside their group, also when they snap, until the group itself moves', () => {
  const members = [node('a', 0), node('b', 300)]
  const group = createSampleGroup('group', members)
  const editor = createTestEditor({ windows: [...members, node('outside', -130, 400)], groups: [group] })
  const move = (x: number, y = 0) => {
    editor.moveWindow('a', { x, y })
    return editor.documentRef.current.windows[0]
  }
  // The target is too far left and too far down, and the group pulls it back on both axes.
  expect(move(-500, 900)).toMatchObject({ x: 0, y: 0 })
  editor.toggleSnapToGrid()
  // 295 lies 5 short of the left edge of "b" at 300, near enough to snap.
  expect(move(295)).toMatchObject({ x: 300 })
  expect(editor.get().snapGuides).not.toHaveLength(0)
  editor.toggleSnapToGrid()
  expect(editor.get().snapGuides).toHaveLength(0)
  editor.set({ draggingGroupId: 'group' })
  expect(move(-500)).toMatchObject({ x: -500 })
})

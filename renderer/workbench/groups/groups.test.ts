/*
 * Exercises grouping, arranging, making compositions, dragging and raising against a test editor.
 * Most tests set up a small document and a selection, call the editor as the interface would, and
 * then read documentRef.current for the saved result and get() for the selection and drag state.
 * Setting refusesChanges makes saves fail, which shows what must stay untouched. Sample nodes are
 * 100 by 100, so expected frames and positions can be worked out from their corners, the padding
 * and the gap.
 */
import type { PointerEvent } from 'react'
import { expect, test } from 'vitest'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { getScriptBatchGroupId, groupFramePadding } from '#schema/canvas/canvas-group-rules'
import { DEFAULT_GROUP_LAYOUT_GAP } from '#schema/canvas/layout/layout-gaps'
import { createSampleGroup, createSampleWindow } from '#schema/canvas/sample-canvas'
import type { EditorState } from '../editor/editor-state'
import { createTestEditor, type TestEditor } from '../editor/test-editor'
import { raiseGroup } from './raise-selected-group'

const node = (id: string, x = 0, y = 0) => createSampleWindow({ id, x, y, width: 100, height: 100 })
const video = (id: string, x = 0, y = 0) => ({ ...node(id, x, y), type: 'video-generation' })
/**
 * Stands at x 900, away from the nodes near the origin, and follows the given groups.
 */
const composition = (sourceGroupIds: string[]) => ({ ...node('film', 900), type: 'composition', data: { sourceGroupIds } })
/**
 * Maps the id of each node and group to its [x, y], so that one comparison covers everything that
 * moved and everything that must not have.
 */
const placesOf = (editor: TestEditor) =>
  Object.fromEntries([...editor.documentRef.current.windows, ...editor.documentRef.current.groups].map(({ id, x, y }) => [id, [x, y]]))
/**
 * A native mouse event carries the client coordinates a drag starts from; the cast only satisfies
 * the React type.
 */
const press = (x: number, y: number) => new MouseEvent('pointerdown', { clientX: x, clientY: y }) as unknown as PointerEvent

test('several nodes become a group, and fall apart into a selection', () => {
  // The id 'gone' has no node: it must neither enter the group nor be counted in its title. The
  // order b, a is that of the selection, not of the document.
  const editor = createTestEditor({ windows: [node('a'), node('b', 300), node('c', 600)] }, { selectedWindowIds: ['b', 'gone', 'a'] })
  editor.createGroupFromSelection()
  const [group] = editor.documentRef.current.groups
  // Nodes a and b span x from 0 to 300 + 100 = 400 and y from 0 to 100. The padding is added on
  // each side.
  const frame = { x: -groupFramePadding, y: -groupFramePadding, width: 400 + 2 * groupFramePadding, height: 100 + 2 * groupFramePadding }
  expect(group).toMatchObject({ title: 'Group of 2', windowIds: ['b', 'a'], backgroundColor: 'gray', ...frame })
  expect(editor.get()).toMatchObject({ selectedGroupId: group?.id, selectedWindowIds: [] })
  // The new group is gray already, so this call must leave no commit; the list of kinds at the end
  // proves it.
  editor.updateSelectedGroupBackgroundColor('gray')
  editor.updateSelectedGroupBackgroundColor('blue')
  expect(editor.documentRef.current.groups[0]?.backgroundColor).toBe('blue')
  editor.ungroupSelectedGroup()
  expect(editor.get()).toMatchObject({ selectedGroupId: null, selectedWindowIds: ['b', 'a'] })
  expect(editor.documentRef.current.groups).toEqual([])
  expect(editor.commits.map(({ kind }) => kind)).toEqual(['group.create', 'group.background-color', 'group.ungroup'])
})

// Nodes a and b make up the whole of 'old' and so count as one item, just as c alone does. In the
// last case there are two items, and only the refused save prevents the group. The selection must
// survive in all three.
test.each([
  { name: 'a single group', selected: ['a', 'b'] },
  { name: 'a single node', selected: ['c'] },
  { name: 'a folder without write access', selected: ['a', 'b', 'c'], refused: true },
])('nothing is grouped with $name', ({ selected, refused = false }) => {
  const windows = [node('a'), node('b'), node('c')]
  const editor = createTestEditor({ windows, groups: [createSampleGroup('old', windows.slice(0, 2))] }, { selectedWindowIds: selected })
  editor.refusesChanges = refused
  editor.createGroupFromSelection()
  expect(editor.documentRef.current.groups.map(({ id }) => id)).toEqual(['old'])
  expect(editor.get()).toMatchObject({ selectedGroupId: null, selectedWindowIds: selected })
})

// The composition follows the former group, and a connection is being drawn from it. A dissolved
// group loses its follower, unless it holds the videos of a script. A group that keeps some nodes
// keeps its id, and with it both the follower and the connection.
test.each([
  { name: 'a whole group', groupId: 'old', selected: ['a', 'b', 'x', 'c'], groups: [['a', 'b', 'x', 'c']], followed: [] },
  {
    name: 'the videos of a script',
    groupId: getScriptBatchGroupId('script', 'videos'),
    selected: ['a', 'b', 'x', 'c'],
    groups: [['a', 'b', 'x', 'c']],
    followed: [getScriptBatchGroupId('script', 'videos')],
  },
  {
    name: 'a part of a group',
    groupId: 'old',
    selected: ['a', 'c'],
    groups: [
      ['b', 'x'],
      ['a', 'c'],
    ],
    followed: ['old'],
  },
])('grouping $name with other nodes leaves each in one group', ({ groupId, selected, groups, followed }) => {
  const members = [node('a'), node('b'), node('x')]
  const document = { windows: [...members, node('c'), composition([groupId])], groups: [createSampleGroup(groupId, members)] }
  const editor = createTestEditor(document, { selectedWindowIds: selected, connectingFromGroupId: groupId })
  editor.createGroupFromSelection()
  const next = editor.documentRef.current
  expect(next.groups.map(({ windowIds }) => windowIds)).toEqual(groups)
  // The composition was put last in the document, and grouping must not reorder the windows.
  expect(next.windows.at(-1)?.data.sourceGroupIds).toEqual(followed)
  // The draft depends only on whether the group still exists. The script's group therefore loses
  // it, although the composition goes on following that group.
  expect(editor.get().connectingFromGroupId).toBe(next.groups.some(({ id }) => id === groupId) ? groupId : null)
})

test('a group is arranged from its corner, and its frame fits the result', () => {
  const members = [node('a', 500, 300), node('b', 0, 20), node('c', 200, 10)]
  // The width is far too large on purpose, to show that arranging fits the frame anew.
  const group = { ...createSampleGroup('group', members), width: 2000 }
  const editor = createTestEditor({ windows: members, groups: [group] }, { selectedGroupId: 'group' })
  editor.arrangeActiveGroup('horizontal')
  const step = 100 + DEFAULT_GROUP_LAYOUT_GAP
  // The row follows the old x positions: b at 0, c at 200, a at 500. It starts at the smallest x
  // and the smallest y of the members, 0 and 10, so the corner of the group stays put.
  expect(placesOf(editor)).toEqual({ b: [0, 10], c: [step, 10], a: [2 * step, 10], group: [group.x, group.y] })
  expect(editor.documentRef.current.groups[0]?.width).toBe(2 * step + 100 + 2 * groupFramePadding)
})

// Selecting a, b and c means two items, the group and the loose c. The column places the group as
// a block, so b stays 150 to the right of a and 30 below it.
test('whole groups of a selection are arranged as they are', () => {
  const members = [node('a', 0, 0), node('b', 150, 30)]
  const document = { windows: [...members, node('c', 40, 700)], groups: [createSampleGroup('group', members)] }
  const editor = createTestEditor(document, { selectedWindowIds: ['a', 'b', 'c'] })
  editor.arrangeActiveGroup('vertical')
  const { a, b, c, group } = placesOf(editor)
  expect([a![0]! - group![0]!, b![0]! - a![0]!, b![1]! - a![1]!]).toEqual([groupFramePadding, 150, 30])
  // The members reach from 0 to 30 + 100 = 130 in height. With the padding above and below, that
  // is the height of the group, and c follows one gap later, aligned with its left edge.
  expect(c).toEqual([group![0], group![1]! + 130 + 2 * groupFramePadding + DEFAULT_GROUP_LAYOUT_GAP])
})

test('a composition plays the videos of its group in their order', () => {
  // Node b comes first in the group although a lies further left, so an order taken from positions
  // would fail the test.
  const windows = [video('b', 300, 80), node('text', 600), video('a', 0, 40)]
  const group = createSampleGroup('shots', windows)
  const editor = createTestEditor({ windows, groups: [group, createSampleGroup('texts', [windows[1]!])] })
  // A group without videos gives no composition and no id.
  expect(editor.createCompositionFromGroup('texts')).toBeUndefined()
  const id = editor.createCompositionFromGroup('shots')
  const { connections, ...document } = editor.documentRef.current
  expect(document.windows.at(-1)).toMatchObject({ id, type: 'composition', x: 796, y: 0, zIndex: 2, data: { sourceGroupIds: ['shots'] } })
  // ISO timestamps of the same form sort as text in the order of time, and that order is what the
  // composition plays by.
  const inOrder = connections.toSorted((first, second) => first.createdAt.localeCompare(second.createdAt))
  expect(inOrder.map(({ fromWindowId, toWindowId }) => [fromWindowId, toWindowId])).toEqual([
    ['b', id],
    ['a', id],
  ])
  expect(editor.get().selectedWindowId).toBe(id)
  // A second composition from the same group needs a title of its own and a place to the right of
  // the first, not on top of it.
  editor.createCompositionFromGroup('shots')
  const [first, second] = editor.documentRef.current.windows.slice(-2)
  expect(second?.title).not.toBe(first?.title)
  expect(second?.x).toBeGreaterThan(first!.x + first!.width)
})

const members = [node('a'), node('b', 200)]
/**
 * Both ways to start a drag run through the same steps below. The selection holds all members of
 * the group, so the frame has to move along with them.
 */
const drags: { name: string; state: Partial<EditorState>; start: (editor: TestEditor) => void; moved: string[] }[] = [
  { name: 'group', state: {}, start: (editor) => editor.startGroupDrag('group', press(10, 10)), moved: ['a', 'b', 'group'] },
  {
    name: 'selection',
    state: { selectedWindowIds: ['a', 'b', 'c'] },
    start: (editor) => editor.startLooseSelectionDrag(press(10, 10)),
    moved: ['a', 'b', 'c', 'group'],
  },
]

test.each(drags)('a $name moves as a whole, in one undo step', ({ state, start, moved }) => {
  const document: Partial<CanvasDocument> = {
    windows: [...members, node('c', 400, 500), node('d', 900)],
    groups: [createSampleGroup('group', members)],
    viewport: { x: 0, y: 0, zoom: 0.5 },
  }
  const editor = createTestEditor(document, state)
  const before = placesOf(editor)
  start(editor)
  editor.dragCollection({ x: 50, y: 10 })
  // Another writer's version comes in: nothing may add up.
  editor.updateWindowWithoutHistory('a', (window) => ({ ...window, x: 0 }))
  // The pointer is now 100 pixels from where it was pressed, which at zoom 0.5 makes 200 canvas
  // units. The distance counts from the start of the drag, so neither the earlier step of 40
  // pixels nor the outside change to a may show in the result.
  editor.dragCollection({ x: 110, y: 10 })
  editor.endCollectionDrag()
  // The drag is over, so this movement must have no effect.
  editor.dragCollection({ x: 500, y: 500 })
  const expected = Object.entries(before).map(([id, [x, y]]) => [id, [moved.includes(id) ? x! + 200 : x, y]])
  expect(placesOf(editor)).toEqual(Object.fromEntries(expected))
  // One undo brings back all places and leaves nothing more to undo, although the drag had several
  // steps.
  editor.undo()
  expect(placesOf(editor)).toEqual(before)
  expect(editor.get()).toMatchObject({ draggingGroupId: null, looseSelectionDragging: false, historyState: { canUndo: false } })
})

test('a press on one of several selected nodes moves them all, and without a move selects that one', () => {
  const editor = createTestEditor({ windows: [node('a'), node('b', 200), node('c', 400)] }, { selectedWindowIds: ['a', 'b'] })
  const card = document.createElement('div')
  card.dataset.windowContent = ''
  card.innerHTML = '<p></p><button type="button"></button>'
  const pressOn = (target: string, windowId: string) => {
    const event = press(0, 0)
    // An event that was never dispatched has no target, so the pressed element is put in by hand.
    Object.defineProperty(event, 'target', { value: card.querySelector(target) })
    editor.pressSelectedWindow(windowId, event)
    return event.defaultPrevented
  }
  expect([pressOn('p', 'c'), pressOn('button', 'a')]).toEqual([false, false])

  pressOn('p', 'b')
  // Two pixels are too little to count as a drag, so nothing moves yet.
  editor.dragCollection({ x: 2, y: 0 })
  expect(placesOf(editor)).toMatchObject({ b: [200, 0] })
  editor.dragCollection({ x: 50, y: 0 })
  editor.endCollectionDrag()
  expect(placesOf(editor)).toEqual({ a: [50, 0], b: [250, 0], c: [400, 0] })
  expect(editor.get().selectedWindowIds).toEqual(['a', 'b'])

  // Without a movement the press counts as a click, and the selection of two shrinks to the
  // pressed node.
  pressOn('p', 'b')
  editor.endCollectionDrag()
  expect(editor.get()).toMatchObject({ selectedWindowId: 'b', selectedWindowIds: [] })
})

test('a dragged group snaps to what stands still', () => {
  const group = createSampleGroup('group', members)
  // At zoom 2 a pointer distance is halved on the canvas, hence the factor 2 in the moves below.
  const document = { windows: [...members, node('c', 1000, 2000)], groups: [group], viewport: { x: 0, y: 0, zoom: 2 } }
  const editor = createTestEditor(document, { snapToGridEnabled: true })
  editor.startGroupDrag('group', press(0, 0))
  // Its left edge is 4 units from that of the other node, which is the most at this zoom; then one more.
  editor.dragCollection({ x: (1000 - group.x - 4) * 2, y: 0 })
  expect(editor.documentRef.current.groups[0]?.x).toBe(1000)
  expect(editor.get().snapGuides).toMatchObject([{ axis: 'x', position: 1000, start: group.y - 210 }])
  // Five units away the group stays at 1000 - 5 = 995, even though it had snapped one step
  // earlier.
  editor.dragCollection({ x: (1000 - group.x - 5) * 2, y: 0 })
  expect(editor.documentRef.current.groups[0]?.x).toBe(995)
  editor.endCollectionDrag()
  expect(editor.get().snapGuides).toEqual([])
})

test('a drag ends when the folder takes no changes, and none begins while a connection is drawn', () => {
  const document = { windows: members, groups: [createSampleGroup('group', members)] }
  const editor = createTestEditor(document)
  editor.refusesChanges = true
  editor.startGroupDrag('group', press(0, 0))
  // The first movement is the first attempt to save, and its refusal ends the drag.
  editor.dragCollection({ x: 90, y: 0 })
  expect(editor.get().draggingGroupId).toBeNull()
  editor.set({ connectingFromWindowId: 'a' })
  editor.startGroupDrag('group', press(0, 0))
  expect(editor.get().draggingGroupId).toBeNull()
})

test('a selected group comes to lie above all other nodes, in its own order', () => {
  const stacked = [7, 3, 5, 9].map((zIndex, index) => ({ ...node(`${index}`), zIndex }))
  // The test editor fills in the rest of the document, which raiseGroup needs in full.
  const document = createTestEditor({ windows: stacked, groups: [createSampleGroup('group', stacked.slice(0, 3))] }).documentRef.current
  const raised = raiseGroup(document, 'group')
  // The highest node outside the group has 9. The members, sorted by their old values 3, 5 and 7,
  // get 10, 11 and 12, each at its old place in the list.
  expect(raised.windows.map(({ zIndex }) => zIndex)).toEqual([12, 10, 11, 9])
  // Raising again must return the same object, since the caller saves whenever it gets a different
  // one.
  expect(raiseGroup(raised, 'group')).toBe(raised)
})

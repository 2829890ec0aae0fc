/*
 * Checks the selection rules as pure functions, without a view. The table feeds single clicks with
 * modifiers, an earlier selection and an anchor into getCollectionItemClickSelection; the later
 * tests cover context menus and marquee rectangles.
 */
import { expect, test } from 'vitest'
import {
  getCollectionContextSelection,
  getCollectionItemClickSelection,
  getMarqueeSelection,
  type SelectionModifiers,
} from './collection-selection'

const orderedIds = ['a', 'b', 'c', 'd', 'e']

/**
 * An `expected` of null means that the view opens the item instead of selecting.
 */
const clicks: {
  name: string
  id?: string
  before?: string[]
  anchor?: string | null
  keys?: Partial<SelectionModifiers>
  expected: string[] | null
  anchorAfter?: string
}[] = [
  { name: 'a plain click with nothing selected opens the item', expected: null },
  { name: 'Ctrl starts a selection', keys: { ctrlKey: true }, expected: ['c'] },
  { name: 'Command starts a selection', keys: { metaKey: true }, expected: ['c'] },
  { name: 'Shift without an anchor selects the item alone', keys: { shiftKey: true }, before: ['e'], expected: ['c'] },
  { name: 'Shift with an anchor that is gone selects the item alone', keys: { shiftKey: true }, anchor: 'x', expected: ['c'] },
  { name: 'a plain click adds to a selection', before: ['a'], anchor: 'a', expected: ['a', 'c'] },
  { name: 'a plain click on a selected item takes it out', before: ['a', 'c'], anchor: 'a', expected: ['a'] },
  {
    name: 'Shift selects a range forwards',
    before: ['a'],
    anchor: 'a',
    keys: { shiftKey: true },
    expected: ['a', 'b', 'c'],
    anchorAfter: 'a',
  },
  {
    name: 'Shift selects a range backwards',
    before: ['a', 'e'],
    anchor: 'e',
    keys: { shiftKey: true },
    expected: ['c', 'd', 'e'],
    anchorAfter: 'e',
  },
  {
    name: 'Ctrl and Shift add a range',
    before: ['a'],
    anchor: 'd',
    keys: { ctrlKey: true, shiftKey: true },
    expected: ['a', 'c', 'd'],
    anchorAfter: 'd',
  },
  { name: 'Ctrl and Shift without an anchor toggle', before: ['a', 'c'], keys: { ctrlKey: true, shiftKey: true }, expected: ['a'] },
]
// Unless a case says otherwise, "c" is clicked with nothing selected and no anchor, and becomes
// the new anchor. Only the range cases name anchorAfter, because a range keeps its anchor so that
// the next Shift click can span from it again.
for (const { name, id = 'c', before = [], anchor = null, keys, expected, anchorAfter = id } of clicks) {
  test(name, () => {
    const modifiers = { ctrlKey: false, metaKey: false, shiftKey: false, ...keys }
    const result = getCollectionItemClickSelection({ id, orderedIds, selectedIds: new Set(before), anchorId: anchor, modifiers })
    // Sorted because a set keeps insertion order: an added item comes last, wherever it stands in
    // the view.
    expect(result && { ids: [...result.selectedIds].sort(), anchor: result.anchorId }).toEqual(
      expected && { ids: expected, anchor: anchorAfter },
    )
  })
}

test('a context menu acts on the selection only when it is opened inside it', () => {
  expect([...getCollectionContextSelection('a', new Set(['a', 'b']))]).toEqual(['a', 'b'])
  expect([...getCollectionContextSelection('c', new Set(['a', 'b']))]).toEqual(['c'])
})

test('a rectangle hits the items that it touches, and toggles them on request', () => {
  // Along the x axis a spans 0 to 90, b 100 to 190 and c 200 to 290; each spans 0 to 50 down the
  // page.
  const items = ['a', 'b', 'c'].map((id, index) => ({ id, left: index * 100, right: index * 100 + 90, top: 0, bottom: 50 }))
  // Meets a only at its right edge, 90, b only at its left edge, 100, and both only at their
  // bottom, 50. Shared edges count as touching.
  const rect = { left: 90, right: 100, top: 50, bottom: 80 }
  expect([...getMarqueeSelection(rect, items, new Set(['c']), false)]).toEqual(['a', 'b'])
  // From a and c, the hit on a removes it and the hit on b adds it, which leaves c, then b.
  expect([...getMarqueeSelection(rect, items, new Set(['a', 'c']), true)]).toEqual(['c', 'b'])
  // One pixel lower, the rectangle starts at 51, below every item.
  expect(getMarqueeSelection({ ...rect, top: 51 }, items, new Set(), false).size).toBe(0)
})

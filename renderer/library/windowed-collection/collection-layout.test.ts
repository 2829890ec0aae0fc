/*
 * Checks the arithmetic of the layout and the search for visible rows on plain numbers, without a
 * page. Expected values follow from the default sizes unless a case overrides them.
 */
import { expect, test } from 'vitest'
import { createCollectionLayout, getVisibleCollectionRange } from './collection-layout'

const group = (id: string, count: number) => ({ id, items: Array.from({ length: count }, (_, index) => `${id}${index}`) })
const layout = (counts: number[], options: object = {}) =>
  createCollectionLayout({ groups: counts.map((count, index) => group('abc'[index]!, count)), width: 400, getId: (id) => id, ...options })

test('groups follow each other with their headings, and empty ones take no room', () => {
  // Two columns fit, as (400 + 12) / (192 + 12) is just over 2, and each gets (400 - 12) / 2 =
  // 194. Rows are 164 + 12 = 176 apart; the last row of `a` ends at 560, and the group gap of 24
  // puts the next heading at 584.
  const { rows, columns, itemWidth, height } = layout([5, 0, 5])
  expect({ columns, itemWidth }).toEqual({ columns: 2, itemWidth: 194 })
  expect(rows.map(({ key, top }) => [key, top])).toEqual([
    ['a:heading', 0],
    ['a:0', 44],
    ['a:2', 220],
    ['a:4', 396],
    ['c:heading', 584],
    ['c:0', 628],
    ['c:2', 804],
    ['c:4', 980],
  ])
  // The content ends with the last row, without a gap after it.
  expect(height).toBe(980 + 164)
  expect(layout([0])).toMatchObject({ rows: [], height: 0 })
})

/**
 * The first case is one pixel short of two columns, which need 2 * 192 + 12 = 396.
 */
const widths = [
  { name: 'one column is the least', options: { width: 395 }, expected: { columns: 1, itemWidth: 395 } },
  { name: 'also for no width at all', options: { width: -20 }, expected: { columns: 1, itemWidth: 0 } },
  { name: 'fixed items leave the rest of the row empty', options: { fixedItemWidth: 150 }, expected: { columns: 2, itemWidth: 150 } },
  { name: 'a list has one column', options: { columns: 1 }, expected: { columns: 1, itemWidth: 400 } },
]
for (const { name, options, expected } of widths) test(name, () => expect(layout([3], options)).toMatchObject(expected))

test('the rows in sight are found, and those that touch the edge count', () => {
  const rows = Array.from({ length: 1000 }, (_, index) => ({ top: index * 100, height: 90 }))
  // With 200 pixels of overscan, row 500 ends exactly at 50,090 and counts. One pixel further down
  // it is out, and row 510 at 51,000 touches the lower edge and is in.
  expect(getVisibleCollectionRange(rows, 50_290, 500)).toEqual({ start: 500, end: 510 })
  expect(getVisibleCollectionRange(rows, 50_291, 509)).toEqual({ start: 501, end: 511 })
  expect(getVisibleCollectionRange(rows, 0, 500, 0)).toEqual({ start: 0, end: 6 })
  expect(getVisibleCollectionRange(rows, 500_000, 500)).toEqual({ start: 1000, end: 1000 })
})

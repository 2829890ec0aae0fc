export interface CollectionGroup<Item> {
  id: string
  items: readonly Item[]
}

/** In pixels. */
export interface CollectionLayoutOptions {
  /** Decides how many columns fit. */
  minItemWidth?: number
  /** Items grow to fill their row, but never beyond this. */
  fixedItemWidth?: number
  itemHeight?: number
  headingHeight?: number
  /** Between columns, and between the rows of a group. */
  gap?: number
  groupGap?: number
  /** Instead of as many as fit. */
  columns?: number
}

export interface CollectionRow<Item> {
  key: string
  groupId: string
  top: number
  height: number
  heading: boolean
  /** Empty for a heading. */
  items: readonly Item[]
}

export interface CollectionItemRect {
  id: string
  left: number
  top: number
  right: number
  bottom: number
}

export interface CollectionLayout<Item> {
  rows: readonly CollectionRow<Item>[]
  itemRects: readonly CollectionItemRect[]
  columns: number
  itemWidth: number
  gap: number
  height: number
}

interface LayoutInput<Item> extends CollectionLayoutOptions {
  groups: readonly CollectionGroup<Item>[]
  width: number
  getId: (item: Item) => string
}

/** Places groups of items, each under its heading, in rows from top to bottom. Groups without items are left out. */
export function createCollectionLayout<Item>(input: LayoutInput<Item>): CollectionLayout<Item> {
  const { groups, width, getId, minItemWidth = 192, fixedItemWidth = Infinity } = input
  const { itemHeight = 164, headingHeight = 44, gap = 12, groupGap = 24 } = input
  const columns = Math.max(1, input.columns ?? Math.floor((width + gap) / (minItemWidth + gap)))
  const itemWidth = Math.max(0, Math.min(fixedItemWidth, (width - gap * (columns - 1)) / columns))
  const rows: CollectionRow<Item>[] = []
  const itemRects: CollectionItemRect[] = []
  let top = 0
  for (const { id: groupId, items } of groups) {
    if (items.length === 0) continue
    rows.push({ key: `${groupId}:heading`, groupId, top, height: headingHeight, heading: true, items: [] })
    top += headingHeight
    for (let first = 0; first < items.length; first += columns) {
      const inRow = items.slice(first, first + columns)
      rows.push({ key: `${groupId}:${first}`, groupId, top, height: itemHeight, heading: false, items: inRow })
      for (const [column, item] of inRow.entries()) {
        const left = column * (itemWidth + gap)
        itemRects.push({ id: getId(item), left, top, right: left + itemWidth, bottom: top + itemHeight })
      }
      top += itemHeight + gap
    }
    top += groupGap - gap
  }
  return { rows, itemRects, columns, itemWidth, gap, height: Math.max(0, top - groupGap) }
}

const OVERSCAN_PX = 200

/** The rows that meet the visible part of the content, and a little more; `end` is the first row after them. */
export function getVisibleCollectionRange(
  rows: readonly Pick<CollectionRow<unknown>, 'top' | 'height'>[],
  top: number,
  height: number,
  overscan = OVERSCAN_PX,
): { start: number; end: number } {
  const start = findFirst(rows, 0, (row) => row.top + row.height >= top - overscan)
  return { start, end: findFirst(rows, start, (row) => row.top > top + height + overscan) }
}

/** In an ordered list, where all items after the first fitting one fit too. Answers the list's length when none does. */
function findFirst<Item>(items: readonly Item[], from: number, fits: (item: Item) => boolean): number {
  let low = from
  let high = items.length
  while (low < high) {
    const middle = (low + high) >> 1
    if (fits(items[middle] as Item)) high = middle
    else low = middle + 1
  }
  return low
}

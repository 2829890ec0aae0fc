import { useCallback, useLayoutEffect, useMemo, useState } from 'react'
import {
  type CollectionGroup,
  type CollectionItemRect,
  type CollectionLayout,
  type CollectionLayoutOptions,
  type CollectionRow,
  createCollectionLayout,
  getVisibleCollectionRange,
} from './collection-layout'

interface Viewport {
  width: number
  height: number
  start: number
  end: number
  /** The row that holds the focus stays on the page, or scrolling by keyboard would end and typed text would be lost. */
  focusedTop: number | null
}

const UNMEASURED: Viewport = { width: 800, height: 600, start: 0, end: 0, focusedTop: null }

export interface WindowedCollection<Item> extends CollectionLayout<Item> {
  /** To be drawn now, inside a `WindowedCollectionBody`. */
  visibleRows: readonly CollectionRow<Item>[]
  /** Of all items, within the scrollable content of the scroll element: what a marquee needs. */
  getItemRects: () => readonly CollectionItemRect[]
}

/**
 * Lays out thousands of items and tells which of their rows are in sight. A new list of groups or a new `getId` is a new
 * layout, so both should stay the same between renders.
 */
export function useWindowedCollection<Item>(
  groups: readonly CollectionGroup<Item>[],
  scrollElement: HTMLElement | null,
  getId: (item: Item) => string,
  options: CollectionLayoutOptions = {},
): WindowedCollection<Item> {
  const [viewport, setViewport] = useState(UNMEASURED)
  const { width } = viewport
  const { minItemWidth, fixedItemWidth, itemHeight, headingHeight, gap, groupGap, columns } = options
  const layout = useMemo(
    () => createCollectionLayout({ groups, width, getId, minItemWidth, fixedItemWidth, itemHeight, headingHeight, gap, groupGap, columns }),
    [groups, width, getId, minItemWidth, fixedItemWidth, itemHeight, headingHeight, gap, groupGap, columns],
  )
  const { rows, itemRects } = layout

  useLayoutEffect(() => {
    if (!scrollElement) return
    let frame = 0
    const measure = () => {
      frame = 0
      const next = measureViewport(scrollElement, rows)
      setViewport((known) => (isSame(known, next) ? known : next))
    }
    const schedule = () => {
      frame ||= requestAnimationFrame(measure)
    }
    const sizes = new ResizeObserver(schedule)
    sizes.observe(scrollElement)
    scrollElement.addEventListener('scroll', schedule, { passive: true })
    measure()
    return () => {
      sizes.disconnect()
      scrollElement.removeEventListener('scroll', schedule)
      cancelAnimationFrame(frame)
    }
  }, [scrollElement, rows])

  const visibleRows = useMemo(() => {
    const { start, end, focusedTop } = viewport
    const inSight = rows.slice(start, end)
    const focused = focusedTop === null ? undefined : rows.find(({ top, heading }) => top === focusedTop && !heading)
    if (!focused || inSight.includes(focused)) return inSight
    return rows.indexOf(focused) < start ? [focused, ...inSight] : [...inSight, focused]
  }, [rows, viewport])

  const getItemRects = useCallback(() => {
    const { x, y } = scrollElement ? bodyOrigin(scrollElement) : { x: 0, y: 0 }
    return itemRects.map(({ id, left, top, right, bottom }) => ({ id, left: left + x, top: top + y, right: right + x, bottom: bottom + y }))
  }, [itemRects, scrollElement])

  return { ...layout, visibleRows, getItemRects }
}

function measureViewport(scrollElement: HTMLElement, rows: readonly CollectionRow<unknown>[]): Viewport {
  const width = (bodyOf(scrollElement) ?? scrollElement).clientWidth
  const height = scrollElement.clientHeight
  const range = getVisibleCollectionRange(rows, scrollElement.scrollTop - bodyOrigin(scrollElement).y, height)
  const focusedRow = scrollElement.querySelector<HTMLElement>('[data-collection-row]:focus-within')
  return { width, height, ...range, focusedTop: focusedRow && Number(focusedRow.dataset.collectionRow) }
}

/** Where the rows begin in the scrollable content, below a header that scrolls with them. */
function bodyOrigin(scrollElement: HTMLElement): { x: number; y: number } {
  const body = bodyOf(scrollElement)?.getBoundingClientRect()
  if (!body) return { x: 0, y: 0 }
  const box = scrollElement.getBoundingClientRect()
  return {
    x: body.left - box.left - scrollElement.clientLeft + scrollElement.scrollLeft,
    y: body.top - box.top - scrollElement.clientTop + scrollElement.scrollTop,
  }
}

const bodyOf = (scrollElement: HTMLElement) => scrollElement.querySelector('[data-collection-body]')

const isSame = (one: Viewport, other: Viewport) => (Object.keys(one) as (keyof Viewport)[]).every((key) => one[key] === other[key])

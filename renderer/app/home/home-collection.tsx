import { Fragment, memo, type ReactNode, type RefObject, useImperativeHandle, useMemo } from 'react'
import { COLLECTION_CARD_HEIGHT, COLLECTION_CARD_WIDTH, COLLECTION_GAP } from '../../foundation/page-chrome'
import type { MarqueeItemRect } from '../../foundation/selection'
import type { LibraryViewMode } from '../../library/collections/library-view-mode'
import { useWindowedCollection } from '../../library/windowed-collection/use-windowed-collection'
import { WindowedCollectionBody, WindowedCollectionRow } from '../../library/windowed-collection/windowed-collection'

interface HomeCollectionProps {
  viewMode: LibraryViewMode
  columns: number
  /** Of everything in it: what creates an item, the items, and what stands in for them. The same list while nothing changes. */
  ids: readonly string[]
  render: (id: string) => ReactNode
}

/** For a few items. */
export function HomeCollection({ viewMode, columns, ids, render }: HomeCollectionProps) {
  const template = viewMode === 'cards' ? `repeat(${columns}, min(100%, ${COLLECTION_CARD_WIDTH}px))` : 'minmax(0, 1fr)'
  return (
    <div className="grid" style={{ gridTemplateColumns: template, gap: viewMode === 'cards' ? COLLECTION_GAP : ROW_GAP }}>
      {ids.map((id) => (
        <Fragment key={id}>{render(id)}</Fragment>
      ))}
    </div>
  )
}

const ROW_GAP = 4
const ROW_HEIGHT = 64
const getId = (id: string) => id

interface WindowedHomeCollectionProps extends HomeCollectionProps {
  scrollElement: HTMLElement | null
  /** Gets what tells the places of all items, drawn or not. */
  itemRects: RefObject<(() => readonly MarqueeItemRect[]) | null>
}

/** For thousands: only those in sight are on the page. */
export function WindowedHomeCollection({ viewMode, columns, ids, render, scrollElement, itemRects }: WindowedHomeCollectionProps) {
  const groups = useMemo(() => [{ id: 'all', items: ids }], [ids])
  const { visibleRows, height, getItemRects, ...grid } = useWindowedCollection(groups, scrollElement, getId, {
    headingHeight: 0,
    ...(viewMode === 'cards'
      ? { columns, fixedItemWidth: COLLECTION_CARD_WIDTH, itemHeight: COLLECTION_CARD_HEIGHT, gap: COLLECTION_GAP }
      : { columns: 1, itemHeight: ROW_HEIGHT, gap: ROW_GAP }),
  })
  useImperativeHandle(itemRects, () => getItemRects, [getItemRects])
  const [first, last] = [visibleRows[0], visibleRows.at(-1)]
  return (
    <WindowedCollectionBody height={height}>
      {/* One grid for all rows in sight: an item that moves to another row stays the same, and keeps a name that is being typed. */}
      {first && last && (
        <WindowedCollectionRow
          top={first.top}
          height={last.top + last.height - first.top}
          columns={grid.columns}
          itemWidth={grid.itemWidth}
          gap={grid.gap}
        >
          {visibleRows.flatMap(({ items }) => items.map((id) => <Item key={id} id={id} render={render} />))}
        </WindowedCollectionRow>
      )}
    </WindowedCollectionBody>
  )
}

/** Items that stay in sight take no part in the scrolling. */
const Item = memo(function Item({ id, render }: Pick<HomeCollectionProps, 'render'> & { id: string }) {
  return render(id)
})

import type { ReactNode } from 'react'

/** The box of all rows, as high as if every row were there. */
export function WindowedCollectionBody({ height, children }: { height: number; children: ReactNode }) {
  return (
    <div data-collection-body="" className="relative flex-none" style={{ height }}>
      {children}
    </div>
  )
}

export interface WindowedCollectionRowProps {
  top: number
  height: number
  /** Without columns, as for a heading, the children are placed as they are. */
  columns?: number | undefined
  itemWidth?: number | undefined
  gap?: number | undefined
  children: ReactNode
}

export function WindowedCollectionRow({ top, height, columns, itemWidth, gap, children }: WindowedCollectionRowProps) {
  const track = itemWidth === undefined ? 'minmax(0, 1fr)' : `${itemWidth}px`
  const grid =
    columns === undefined
      ? undefined
      : { display: 'grid', gridTemplateColumns: `repeat(${columns}, ${track})`, gridAutoRows: 'minmax(0, 1fr)', gap }
  return (
    <div data-collection-row={top} className="absolute inset-x-0" style={{ top, height, ...grid }}>
      {children}
    </div>
  )
}

/** One item, in place of a row with columns. */
export function WindowedCollectionCell({
  children,
  ...place
}: Record<'top' | 'left' | 'width' | 'height', number> & { children: ReactNode }) {
  return (
    <div data-collection-row={place.top} className="absolute grid grid-cols-1" style={place}>
      {children}
    </div>
  )
}

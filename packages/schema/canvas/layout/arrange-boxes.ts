import type { CanvasBox, CanvasSize } from '../canvas-bounds'

/** One row, one column or a grid as square as the number of boxes allows. */
export type ArrangementMode = 'horizontal' | 'vertical' | 'grid'

export type CanvasPosition = Pick<CanvasBox, 'x' | 'y'>

export interface Arrangement {
  items: readonly CanvasSize[]
  /** Anything else than a row or a column is a grid. */
  mode: ArrangementMode
  /** The top-left corner. */
  origin: CanvasPosition
  columnGap: number
  rowGap: number
}

/** The top-left corner of every item, in their order. */
export function getArrangedPositions({ items, mode, origin, columnGap, rowGap }: Arrangement): CanvasPosition[] {
  if (mode === 'horizontal' || mode === 'vertical') {
    let { x, y } = origin
    return items.map(({ width, height }) => {
      const position = { x, y }
      if (mode === 'horizontal') x += width + columnGap
      else y += height + rowGap
      return position
    })
  }
  const cell = getMaxItemSize(items)
  const { columns } = getSquareGridDimensions(items.length)
  return items.map((_, index) => ({
    x: origin.x + (index % columns) * (cell.width + columnGap),
    y: origin.y + Math.floor(index / columns) * (cell.height + rowGap),
  }))
}

/** The room that a grid of the items takes. */
export function getSquareGridLayoutSize(items: readonly CanvasSize[], columnGap: number, rowGap: number): CanvasSize {
  const { columns, rows } = getSquareGridDimensions(items.length)
  const cell = getMaxItemSize(items)
  return {
    width: columns * cell.width + Math.max(0, columns - 1) * columnGap,
    height: rows * cell.height + Math.max(0, rows - 1) * rowGap,
  }
}

function getSquareGridDimensions(count: number): { columns: number; rows: number } {
  const columns = Math.ceil(Math.sqrt(count))
  return { columns, rows: count === 0 ? 0 : Math.ceil(count / columns) }
}

function getMaxItemSize(items: readonly CanvasSize[]): CanvasSize {
  return items.reduce((most, { width, height }) => ({ width: Math.max(most.width, width), height: Math.max(most.height, height) }), {
    width: 0,
    height: 0,
  })
}

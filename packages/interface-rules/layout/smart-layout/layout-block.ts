import type { CanvasBox, CanvasSize } from '#schema/canvas/canvas-bounds'
import type { LayoutUnit } from './layout-units'
import { ITEM_GAP } from './smart-layout-gaps'

/** Positions are relative to the block's top-left corner. */
export interface LayoutItem {
  unit: LayoutUnit
  x: number
  y: number
}

/** Units that keep their places to each other. */
export interface LayoutBlock extends CanvasSize {
  items: LayoutItem[]
  /** Where the script of a production stands. */
  scriptAnchorX?: number
  alignmentGroupId?: string
}

export function toBox({ unit, x, y }: LayoutItem): CanvasBox {
  return { x, y, width: unit.width, height: unit.height }
}

export function moveItems(items: readonly LayoutItem[], x: number, y: number): LayoutItem[] {
  return items.map((item) => ({ unit: item.unit, x: item.x + x, y: item.y + y }))
}

/** From top to bottom. */
export function createStackLayout(units: readonly LayoutUnit[], side: 'left' | 'right'): LayoutBlock {
  const width = Math.max(0, ...units.map((unit) => unit.width))
  let height = 0
  const items = units.map((unit, index) => {
    const y = height + (index > 0 ? ITEM_GAP : 0)
    height = y + unit.height
    return { unit, x: side === 'left' ? 0 : width - unit.width, y }
  })
  return { items, width, height }
}

/** Row by row, with as much room for a column or row as its largest unit takes. */
export function createGridLayout(units: readonly LayoutUnit[], columnCount: number): LayoutBlock {
  const widths = Array.from({ length: columnCount }, () => 0)
  const heights = Array.from({ length: Math.ceil(units.length / columnCount) }, () => 0)
  const cells = units.map((unit, index) => ({ unit, column: index % columnCount, row: Math.floor(index / columnCount) }))
  for (const { unit, column, row } of cells) {
    widths[column] = Math.max(widths[column]!, unit.width)
    heights[row] = Math.max(heights[row]!, unit.height)
  }
  const [columns, rows] = [placeInARow(widths), placeInARow(heights)]
  return {
    items: cells.map(({ unit, column, row }) => ({ unit, x: columns.starts[column]!, y: rows.starts[row]! })),
    width: columns.length,
    height: rows.length,
  }
}

/** Rows of about the same length that make up a pleasant rectangle: loose units may differ much in size. */
export function createPileLayout(units: readonly LayoutUnit[]): LayoutBlock {
  const area = units.reduce((sum, { width, height }) => sum + (width + ITEM_GAP) * (height + ITEM_GAP), 0)
  const longestRow = Math.max(Math.sqrt(area * PILE_ASPECT_RATIO), ...units.map((unit) => unit.width))
  const items: LayoutItem[] = []
  let [x, y, width, rowHeight] = [0, 0, 0, 0]
  for (const unit of units) {
    if (x > 0 && x + unit.width > longestRow) [x, y, rowHeight] = [0, y + rowHeight + ITEM_GAP, 0]
    items.push({ unit, x, y })
    width = Math.max(width, x + unit.width)
    rowHeight = Math.max(rowHeight, unit.height)
    x += unit.width + ITEM_GAP
  }
  return { items, width, height: y + rowHeight }
}

const PILE_ASPECT_RATIO = 1.6

function placeInARow(lengths: readonly number[]): { starts: number[]; length: number } {
  let end = -ITEM_GAP
  const starts = lengths.map((length) => {
    const start = end + ITEM_GAP
    end = start + length
    return start
  })
  return { starts, length: Math.max(0, end) }
}

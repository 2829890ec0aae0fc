import type { CanvasSize } from '#schema/canvas/canvas-bounds'
import type { CanvasPosition } from '#schema/canvas/layout/arrange-boxes'
import { type LayoutBlock, type LayoutItem, moveItems } from './layout-block'
import { COMPONENT_GAP } from './smart-layout-gaps'

const MAX_ROWS = 24
const MAX_RUN = 12
const WIDTH_FACTORS = [0.65, 0.8, 0.95, 1.1, 1.3, 1.55, 1.85, 2.2]

/** Where each row begins: the index of its first block. */
type RowStarts = readonly number[]

/** Sets the blocks in rows, in their order, so that all together come closest to the aspect ratio. */
export function packLayoutBlocks(blocks: readonly LayoutBlock[], origin: CanvasPosition, targetAspectRatio: number): LayoutItem[] {
  const area = blocks.reduce((sum, { width, height }) => sum + width * height, 0)
  let best: RowStarts = []
  let bestScore = Infinity
  const consider = (starts: RowStarts) => {
    const score = scoreRows(measureRows(blocks, starts), area, targetAspectRatio)
    if (score < bestScore) [best, bestScore] = [starts, score]
  }
  for (const starts of balanceRows(blocks)) consider(starts)
  for (const width of listShelfWidths(blocks, Math.sqrt(Math.max(1, area) * targetAspectRatio))) consider(fillShelves(blocks, width))
  return placeRows(blocks, best, origin)
}

/** For one row, two rows and so on: the split whose widest row is as narrow as possible. */
function balanceRows(blocks: readonly LayoutBlock[]): RowStarts[] {
  const widths = blocks.map((block) => block.width + COMPONENT_GAP)
  /** The widest row when the rows so far hold that many blocks. */
  let widest = [0, ...blocks.map(() => Infinity)]
  /** For every row, and every number of blocks up to its end, where it begins then. */
  const rowStarts: number[][] = []
  for (let row = 0; row < Math.min(blocks.length, MAX_ROWS); row += 1) {
    const next = widest.map(() => Infinity)
    const starts = widest.map(() => 0)
    for (let end = row + 1; end <= blocks.length; end += 1) {
      let [best, bestStart, width] = [Infinity, 0, -COMPONENT_GAP]
      for (let start = end - 1; start >= row && width <= best; start -= 1) {
        width += widths[start]!
        const cost = Math.max(width, widest[start]!)
        if (cost <= best) [best, bestStart] = [cost, start]
      }
      next[end] = best
      starts[end] = bestStart
    }
    widest = next
    rowStarts.push(starts)
  }
  return rowStarts.map((_, lastRow) => {
    const rows: number[] = []
    for (let row = lastRow, end = blocks.length; row >= 0; row -= 1) rows.unshift((end = rowStarts[row]![end]!))
    return rows
  })
}

/** Some widths around the one that the area asks for, and every width that a few neighbouring blocks fill exactly. */
function listShelfWidths(blocks: readonly LayoutBlock[], baseWidth: number): Set<number> {
  const widths = new Set(WIDTH_FACTORS.map((factor) => baseWidth * factor))
  for (const start of blocks.keys()) {
    let width = -COMPONENT_GAP
    for (const block of blocks.slice(start, start + MAX_RUN)) widths.add((width += block.width + COMPONENT_GAP))
  }
  return widths
}

/** A row takes blocks as long as they fit; its first block always does. */
function fillShelves(blocks: readonly LayoutBlock[], targetWidth: number): RowStarts {
  const starts: number[] = []
  let width = Infinity
  for (const [index, block] of blocks.entries()) {
    width += COMPONENT_GAP + block.width
    if (width <= targetWidth) continue
    starts.push(index)
    width = block.width
  }
  return starts
}

function measureRows(blocks: readonly LayoutBlock[], starts: RowStarts): CanvasSize {
  let [width, height] = [0, -COMPONENT_GAP]
  for (const [row, start] of starts.entries()) {
    const size = measureRow(blocks, start, starts[row + 1])
    width = Math.max(width, size.width)
    height += COMPONENT_GAP + size.height
  }
  return { width, height }
}

function measureRow(blocks: readonly LayoutBlock[], start: number, end = blocks.length): CanvasSize {
  let [width, height] = [-COMPONENT_GAP, 0]
  for (let index = start; index < end; index += 1) {
    const block = blocks[index]!
    width += COMPONENT_GAP + block.width
    height = Math.max(height, block.height)
  }
  return { width, height }
}

/** The lower, the better. Too tall is worse than too wide, and how full the rectangle is decides between equals. */
function scoreRows({ width, height }: CanvasSize, area: number, targetAspectRatio: number): number {
  const error = Math.log(width / Math.max(1, height) / targetAspectRatio)
  const fill = area / Math.max(1, width * height)
  return Math.abs(error) * (error < 0 ? 1.2 : 1) + (1 - fill) * 0.03
}

function placeRows(blocks: readonly LayoutBlock[], starts: RowStarts, origin: CanvasPosition): LayoutItem[] {
  let { y } = origin
  return starts.flatMap((start, row) => {
    const end = starts[row + 1]
    const { height } = measureRow(blocks, start, end)
    let { x } = origin
    const items = blocks.slice(start, end).flatMap((block) => {
      const placed = moveItems(block.items, x, y + (height - block.height) / 2)
      x += block.width + COMPONENT_GAP
      return placed
    })
    y += height + COMPONENT_GAP
    return items
  })
}

import type { CanvasPoint } from '#canvas/canvas-point'
import type { CanvasSize } from '#schema/canvas/canvas-bounds'
import { DEFAULT_GROUP_LAYOUT_GAP as GAP } from '#interface-rules/layout/layout-gaps'
import { WORKBENCH_TEXT_NODE_DEFAULT_SIZE } from '#schema/canvas/node-sizes'

/** For documents, which lie beside each other. What else is imported with them follows. */
export function offsetImportPosition({ x, y }: CanvasPoint, slot: number): CanvasPoint {
  return { x: x + slot * (WORKBENCH_TEXT_NODE_DEFAULT_SIZE.width + GAP), y }
}

/** Few files lie in one row. Many form a block that is about as wide as it is high on the screen. */
export function placeBatch({ x, y }: CanvasPoint, sizes: readonly CanvasSize[]): CanvasPoint[] {
  const columns = Math.max(4, Math.ceil(Math.sqrt(sizes.length)))
  const widths = sizes
    .slice(0, columns)
    .map((_, column) => Math.max(...sizes.filter((_size, i) => i % columns === column).map((size) => size.width)))
  const lefts = accumulate(widths, x)
  const rows = Array.from({ length: Math.ceil(sizes.length / columns) }, (_, row) => sizes.slice(row * columns, (row + 1) * columns))
  const tops = accumulate(
    rows.map((row) => Math.max(...row.map(({ height }) => height))),
    y,
  )
  return sizes.map((_, i) => ({ x: lefts[i % columns]!, y: tops[Math.floor(i / columns)]! }))
}

/** Where each begins when they follow each other. */
function accumulate(lengths: readonly number[], start: number): number[] {
  let next = start
  return lengths.map((length) => {
    const begin = next
    next += length + GAP
    return begin
  })
}

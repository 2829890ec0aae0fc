import type { CanvasPoint } from '#canvas/canvas-point'
import { type CanvasSize, getBoundsForItems } from '#schema/canvas/canvas-bounds'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { DEFAULT_GROUP_LAYOUT_GAP as GAP } from '#schema/canvas/layout/layout-gaps'
import { WORKBENCH_TEXT_NODE_DEFAULT_SIZE } from '#schema/canvas/node-sizes'
import { settlePlace, type WantedPlace } from '../../workbench/node-actions/new-node'

/** For documents, which lie beside each other. What else is imported with them follows. */
export function offsetImportPosition(position: WantedPlace, slot: number): WantedPlace {
  return { ...position, x: position.x + slot * (WORKBENCH_TEXT_NODE_DEFAULT_SIZE.width + GAP) }
}

/** Where so many documents and then media of these sizes begin, so that there is room for all of them in their order. */
export function settleImportPosition(
  position: WantedPlace,
  documentCount: number,
  media: readonly CanvasSize[],
  document: CanvasDocument,
): WantedPlace {
  const documents = Array.from({ length: documentCount }, (_, slot) => ({
    ...offsetImportPosition(position, slot),
    ...WORKBENCH_TEXT_NODE_DEFAULT_SIZE,
  }))
  const places = placeBatch(offsetImportPosition(position, documentCount), media)
  const room = getBoundsForItems([...documents, ...places.map((place, i) => ({ ...place, ...media[i]! }))])
  return room ? { ...position, ...settlePlace(position, room, document) } : position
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

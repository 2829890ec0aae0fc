import type { CanvasBox } from '#schema/canvas/canvas-bounds'

interface Entry<T> {
  item: T
  box: CanvasBox
}

/** Row by row, from left to right; of what stands beside a tall box, the box comes first. */
export function sortInReadingOrder<T>(items: readonly T[], getBox: (item: T) => CanvasBox): T[] {
  return sortEntries(items.map((item) => ({ item, box: getBox(item) }))).map(({ item }) => item)
}

function sortEntries<T>(entries: readonly Entry<T>[]): readonly Entry<T>[] {
  if (entries.length < 2) return entries
  const rows = splitAtGaps(entries, ({ y, height }) => [y, height])
  if (rows.length > 1) return rows.flatMap(sortEntries)
  const columns = splitAtGaps(entries, ({ x, width }) => [x, width])
  if (columns.length > 1) return columns.flatMap(sortEntries)
  return entries.toSorted((first, second) => first.box.y - second.box.y || first.box.x - second.box.x)
}

/**
 * Cuts where no box reaches across. Only the first half of each counts, because people place nodes roughly, and one that
 * hangs into the next row must not make one row of both.
 */
function splitAtGaps<T>(entries: readonly Entry<T>[], getSpan: (box: CanvasBox) => [start: number, length: number]): Entry<T>[][] {
  const spans = entries.map((entry) => ({ entry, start: getSpan(entry.box)[0], end: getSpan(entry.box)[0] + getSpan(entry.box)[1] / 2 }))
  const parts: Entry<T>[][] = []
  let reached = -Infinity
  for (const { entry, start, end } of spans.sort((first, second) => first.start - second.start)) {
    if (start >= reached) parts.push([])
    parts.at(-1)!.push(entry)
    reached = Math.max(reached, end)
  }
  return parts
}

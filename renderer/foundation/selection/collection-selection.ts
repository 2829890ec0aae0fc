export interface SelectionModifiers {
  ctrlKey: boolean
  metaKey: boolean
  shiftKey: boolean
}

export interface CollectionClick {
  id: string
  /** All items in display order. */
  orderedIds: readonly string[]
  selectedIds: ReadonlySet<string>
  /** Where a range starts. */
  anchorId: string | null
  /** The click event itself will do. */
  modifiers: SelectionModifiers
}

export interface CollectionClickSelection {
  selectedIds: Set<string>
  anchorId: string | null
}

/** What a click on an item selects. Shift selects a range, Ctrl and Command toggle, a plain click selects the item alone. */
export function getCollectionClickSelection(click: CollectionClick): CollectionClickSelection {
  const { id, orderedIds, selectedIds, anchorId, modifiers } = click
  const additive = modifiers.ctrlKey || modifiers.metaKey
  const anchorAt = anchorId === null ? -1 : orderedIds.indexOf(anchorId)
  const clickedAt = orderedIds.indexOf(id)
  if (modifiers.shiftKey && anchorAt >= 0 && clickedAt >= 0) {
    const range = orderedIds.slice(Math.min(anchorAt, clickedAt), Math.max(anchorAt, clickedAt) + 1)
    return { selectedIds: new Set(additive ? [...selectedIds, ...range] : range), anchorId }
  }
  return { selectedIds: additive ? toggle(selectedIds, [id]) : new Set([id]), anchorId: id }
}

/**
 * What a single click on an item of a view selects, or null when the view shall open the item. Once something is selected,
 * plain clicks toggle. Leave out the further clicks of a double click.
 */
export function getCollectionItemClickSelection(click: CollectionClick): CollectionClickSelection | null {
  const { ctrlKey, metaKey, shiftKey } = click.modifiers
  const selecting = click.selectedIds.size > 0
  if (!selecting && !ctrlKey && !metaKey && !shiftKey) return null
  return getCollectionClickSelection({ ...click, modifiers: { ctrlKey: ctrlKey || (selecting && !shiftKey), metaKey, shiftKey } })
}

/** What a context menu on an item acts on. */
export const getCollectionContextSelection = (id: string, selectedIds: ReadonlySet<string>): Set<string> =>
  new Set(selectedIds.has(id) ? selectedIds : [id])

export const equalCollectionSelection = (a: ReadonlySet<string>, b: ReadonlySet<string>): boolean =>
  a.size === b.size && [...a].every((id) => b.has(id))

/** In pixels from the top left corner of the surface's scrollable content. */
export interface MarqueeRect {
  left: number
  top: number
  right: number
  bottom: number
}

export interface MarqueeItemRect extends MarqueeRect {
  id: string
}

/** What a rectangle selects: the items that it touches, or with `toggled` the earlier selection with those items flipped. */
export function getMarqueeSelection(
  rect: MarqueeRect,
  items: readonly MarqueeItemRect[],
  selectedAtPress: ReadonlySet<string>,
  toggled: boolean,
): Set<string> {
  const hits = items
    .filter((item) => item.right >= rect.left && item.left <= rect.right && item.bottom >= rect.top && item.top <= rect.bottom)
    .map((item) => item.id)
  return toggled ? toggle(selectedAtPress, hits) : new Set(hits)
}

function toggle(selectedIds: ReadonlySet<string>, ids: readonly string[]): Set<string> {
  const result = new Set(selectedIds)
  for (const id of ids) if (!result.delete(id)) result.add(id)
  return result
}

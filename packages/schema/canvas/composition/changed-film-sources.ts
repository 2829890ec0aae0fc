import { isRecord } from '../../record-reading'
import type { CanvasDocument, CanvasWindow } from '../canvas-document'

type FilmGraph = Pick<CanvasDocument, 'windows' | 'connections' | 'groups'>

/** The nodes that have changed in what compositions are kept in step with. Nothing when all compositions may be concerned. */
export function listChangedFilmSources(before: FilmGraph, after: FilmGraph): ReadonlySet<string> | undefined {
  const isSameGraph =
    before.windows.length === after.windows.length &&
    isSameList(before.connections ?? [], after.connections ?? [], (one, other) => one === other) &&
    isSameList(before.groups ?? [], after.groups ?? [], (one, other) => one.id === other.id && one.windowIds === other.windowIds)
  if (!isSameGraph) return undefined
  const changed = new Set<string>()
  for (const [index, window] of after.windows.entries()) {
    const known = before.windows[index]!
    if (window.id !== known.id || window.type !== known.type || hasChanged(SHARED_FIELDS, known, window)) return undefined
    // A composition's own edits are read whole.
    const isEdited = window.type === 'composition' ? window.data !== known.data : hasChanged(SOURCE_FIELDS, known, window)
    if (isEdited || window.title !== known.title) changed.add(window.id)
  }
  return changed
}

function isSameList<Item>(before: readonly Item[], after: readonly Item[], isSame: (one: Item, other: Item) => boolean): boolean {
  return before === after || (before.length === after.length && after.every((item, index) => isSame(before[index]!, item)))
}

function hasChanged(fields: readonly string[], { data: before }: CanvasWindow, { data }: CanvasWindow): boolean {
  if (data === before) return false
  return !isRecord(data) || !isRecord(before) || fields.some((field) => data[field] !== before[field])
}

/** Compositions also read these of nodes that don't feed them. */
const SHARED_FIELDS = ['script', 'sourceScriptWindowId', 'sourceScriptShotId', 'sourceScriptShotMissing']

const SOURCE_FIELDS = [
  ...['status', 'shotId', 'videoBlobHash', 'aspectRatioId', 'renderedAspectRatioId', 'sourceScriptShotIndex'],
  ...['videoResultDurationSeconds', 'videoDurationSeconds', 'editorialDurationSeconds'],
]

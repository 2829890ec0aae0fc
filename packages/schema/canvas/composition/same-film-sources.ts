import { isRecord } from '../../record-reading'
import type { CanvasDocument, CanvasWindow } from '../canvas-document'

type FilmGraph = Pick<CanvasDocument, 'windows' | 'connections' | 'groups'>

/** Whether everything that compositions are kept in step with is as it was, told without looking at any of them. */
export function hasSameFilmSources(before: FilmGraph, after: FilmGraph): boolean {
  return (
    isSameList(before.connections ?? [], after.connections ?? [], (one, other) => one === other) &&
    isSameList(before.groups ?? [], after.groups ?? [], (one, other) => one.id === other.id && one.windowIds === other.windowIds) &&
    isSameList(before.windows, after.windows, hasSameFields)
  )
}

function isSameList<Item>(before: readonly Item[], after: readonly Item[], isSame: (one: Item, other: Item) => boolean): boolean {
  return before === after || (before.length === after.length && after.every((item, index) => isSame(before[index]!, item)))
}

function hasSameFields(before: CanvasWindow, { id, type, title, data }: CanvasWindow): boolean {
  if (id !== before.id || type !== before.type || title !== before.title) return false
  if (data === before.data) return true
  // A composition's own edits are read whole.
  if (type === 'composition' || !isRecord(data) || !isRecord(before.data)) return false
  return !SOURCE_FIELDS.some((field) => data[field] !== before.data[field])
}

/** What `readSource` and the readiness of an episode are told from. */
const SOURCE_FIELDS = [
  ...['script', 'status', 'shotId', 'videoBlobHash', 'aspectRatioId', 'renderedAspectRatioId'],
  ...['videoResultDurationSeconds', 'videoDurationSeconds', 'editorialDurationSeconds'],
  ...['sourceScriptWindowId', 'sourceScriptShotId', 'sourceScriptShotIndex', 'sourceScriptShotMissing'],
]

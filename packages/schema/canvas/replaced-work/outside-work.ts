import { mergeTexts } from '../../merge-texts'
import { setFields } from '../../production/set-fields'
import { isRecord, type JsonRecord, toList, toRecord, toText } from '../../record-reading'
import { isWorkLost } from './lost-work'
import { type Outsider, recordReplacedWork, withoutReplacedWork } from './node-work'

/**
 * A node's data after an outsider has put `arriving` in the place of `own`. What the user had there comes back with undo, and the open
 * canvas says so.
 */
export function replaceNodeWork(type: string, own: JsonRecord, arriving: JsonRecord, by: Outsider): JsonRecord {
  if (!isWorkLost(type, {}, own, arriving)) return arriving
  return setFields({ ...arriving, ...recordReplacedWork(type, own, withoutReplacedWork(arriving), by) })
}

/** The same for a whole canvas. Nodes that it doesn't have any more are the recycle bin's. */
export function replaceCanvasWork(own: JsonRecord, arriving: JsonRecord, by: Outsider): JsonRecord {
  const known = new Map(listNodes(own).map((node) => [node.id, node]))
  return mapNodeData(arriving, (data, id, type) => {
    const before = known.get(id)
    return before?.type === type ? replaceNodeWork(type, toRecord(before?.data), data, by) : data
  })
}

/**
 * The data that came of merging `theirs` and `ours`, which both go back to `common`. A text has the paragraphs of both. Of anything else
 * that both have changed one version stays whole, and the other comes back with undo.
 */
export function settleMergedWork(type: string, common: JsonRecord, theirs: JsonRecord, ours: JsonRecord, merged: JsonRecord): JsonRecord {
  if (type === 'text-editor') return withTextOfBoth(common, theirs, ours, merged)
  const lost = [theirs, ours].find((version) => isWorkLost(type, common, version, merged))
  return lost ? setFields({ ...merged, ...recordReplacedWork(type, withoutReplacedWork(lost), merged, 'device') }) : merged
}

export function withTextOfBoth(common: JsonRecord, theirs: JsonRecord, ours: JsonRecord, merged: JsonRecord): JsonRecord {
  const text = mergeTexts(toText(common.text), toText(ours.text), toText(theirs.text))
  return text === toText(merged.text) ? merged : { ...merged, text }
}

export const listNodes = ({ windows }: JsonRecord): JsonRecord[] => toList(windows).filter(isRecord)

/** Changes the data of a stored canvas's nodes. */
export function mapNodeData(canvas: JsonRecord, change: (data: JsonRecord, id: unknown, type: string) => JsonRecord): JsonRecord {
  if (!Array.isArray(canvas.windows)) return canvas
  const windows = canvas.windows.map((node: unknown) =>
    isRecord(node) && isRecord(node.data) ? { ...node, data: change(node.data, node.id, toText(node.type)) } : node,
  )
  return { ...canvas, windows }
}

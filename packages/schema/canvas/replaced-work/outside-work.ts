import { isEqual } from '../../is-equal'
import { mergeTexts } from '../../merge-texts'
import { setFields } from '../../production/set-fields'
import { isRecord, type JsonRecord, toList, toRecord, toText } from '../../record-reading'
import { createId } from '../create-id'
import { isWorkLost } from './lost-work'
import { type Outsider, recordReplacedWork, withoutReplacedWork } from './node-work'

/**
 * A canvas after an outsider has put `arriving` in the place of `own`. One undo brings back what the user had in the nodes that both have,
 * and the open canvas says so. Nodes that are gone are the recycle bin's.
 */
export function replaceCanvasWork<Canvas extends JsonRecord>(own: JsonRecord, arriving: Canvas, by: Exclude<Outsider, 'agent'>): Canvas {
  const known = new Map(listNodes(own).map((node) => [node.id, node]))
  const id = createId('replaced')
  return mapNodeData(arriving, (data, nodeId, type) => {
    const before = known.get(nodeId)
    if (before?.type !== type || isEqual(before.data, data)) return data
    const after = withoutReplacedWork(data)
    return setFields({ ...after, ...recordReplacedWork(type, toRecord(before.data), after, by, id) })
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
export function mapNodeData<Canvas extends JsonRecord>(
  canvas: Canvas,
  change: (data: JsonRecord, id: unknown, type: string) => JsonRecord,
): Canvas {
  if (!Array.isArray(canvas.windows)) return canvas
  const windows = canvas.windows.map((node: unknown) =>
    isRecord(node) && isRecord(node.data) ? { ...node, data: change(node.data, node.id, toText(node.type)) } : node,
  )
  return { ...canvas, windows }
}

import { createId } from '#schema/canvas/create-id'
import { isGeneratedScript } from '#schema/production/generated-script'
import { listRowIds } from '#schema/production/shots/editorial-shots'
import { isRecord, type JsonRecord, toList, toRecord, toText } from '#schema/record-reading'
import { renumberShots } from '#schema/scripts/shots/shot-merging'
import { rewriteJsonValue } from '#schema/worlds/reference-rewriting'
import { withoutForeignProductionReferences } from '../../store/packages/production-references'
import type { CanvasNodeTrashSnapshot } from './trash-item-format'

/** The document with the node again, and with those of its connections and groups whose other nodes are there. */
export function withRestoredNode(
  document: JsonRecord,
  { window, connections, groups }: Pick<CanvasNodeTrashSnapshot, 'window' | 'connections' | 'groups'>,
): JsonRecord {
  const windows = [...toList(document.windows), window]
  const nodeIds = listIds(windows)
  const presentConnections = listIds(document.connections)
  const returning = connections.filter(
    ({ id, fromWindowId, toWindowId }) =>
      typeof id === 'string' && !presentConnections.has(id) && nodeIds.has(fromWindowId) && nodeIds.has(toWindowId),
  )
  return {
    ...document,
    windows,
    connections: [...toList(document.connections), ...returning, ...connectToFilms(document, window.id, returning)],
    groups: groups.reduce((present, group) => withGroup(present, group, nodeIds), toList(document.groups).filter(isRecord)),
    updatedAt: new Date().toISOString(),
  }
}

/** A copy that can stand beside the node: it and its shots are others, and the clips stay with the storyboard that they were made for. */
export function copyWithOwnIdentities<Node extends JsonRecord>(node: Node): { copy: Node; ids: Map<string, string> } {
  const { script } = toRecord(node.data)
  const shots = isGeneratedScript(script) ? script.shots : []
  const shotIds = shots.flatMap((shot) => [shot.id, ...listRowIds(shot)])
  const ids = new Map([[toText(node.id), createId('window')], ...shotIds.map((id) => [id, createId('script-shot')] as const)])
  const copy = withoutForeignProductionReferences(node, () => false)
  return { copy: rewriteJsonValue(copy, ids), ids }
}

/** A clip that comes back without its storyboard is the first of one that leaves the other its name. */
export function asOwnStoryboard(node: JsonRecord, title: string): JsonRecord {
  const data = toRecord(node.data)
  const { script } = data
  return { ...node, title, data: isGeneratedScript(script) ? { ...data, script: { ...script, shots: renumberShots(script.shots) } } : data }
}

/** A film that was itself deleted and restored meanwhile still has the node's clips, but nobody remembers the connection. */
function connectToFilms({ windows }: JsonRecord, nodeId: unknown, returning: readonly JsonRecord[]): JsonRecord[] {
  const holdsClips = ({ data }: JsonRecord) => toList(toRecord(data).absentClips).some((clip) => toRecord(clip).sourceWindowId === nodeId)
  return toList(windows)
    .filter(isRecord)
    .filter((film) => film.type === 'composition' && holdsClips(film) && !returning.some(({ toWindowId }) => toWindowId === film.id))
    .map((film) => ({
      id: createId('connection'),
      fromWindowId: nodeId,
      toWindowId: film.id,
      createdAt: new Date().toISOString(),
    }))
}

export function listIds(records: unknown): Set<unknown> {
  return new Set(toList(records).flatMap((record) => (isRecord(record) ? [record.id] : [])))
}

function withGroup(present: JsonRecord[], group: JsonRecord, nodeIds: ReadonlySet<unknown>): JsonRecord[] {
  // A node is in one group at most, and some may have joined another meanwhile.
  const elsewhere = new Set(present.flatMap(({ id, windowIds }) => (id === group.id ? [] : toList(windowIds))))
  const windowIds = toList(group.windowIds).filter((id) => nodeIds.has(id) && !elsewhere.has(id))
  if (typeof group.id !== 'string' || windowIds.length < 2) return present
  if (!listIds(present).has(group.id)) return [...present, { ...group, windowIds }]
  return present.map((other) =>
    other.id === group.id ? { ...other, windowIds: [...new Set([...toList(other.windowIds), ...windowIds])] } : other,
  )
}

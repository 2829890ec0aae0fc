import { createId } from '#schema/canvas/create-id'
import { isEqual } from '#schema/is-equal'
import { isRecord, type JsonRecord, toList, toRecord } from '#schema/record-reading'
import { rewriteJsonValue } from '#schema/worlds/reference-rewriting'
import { withoutForeignProductionReferences } from '../../store/packages/production-references'
import { contentHashOf, listNodes, scriptOf, type StoredNode } from '../projects/node-content'

const COPY_OFFSET = 36

/**
 * The canvas as it was, with a copy of every text, storyboard and cut that another canvas has replaced in a node of the same
 * identity. The copies have identities of their own, so that they go to the recycle bin, and come back from there beside the node.
 */
export function withReplacedWork(before: JsonRecord, after: JsonRecord): JsonRecord {
  const present = new Map(listNodes(after).map((node) => [node.id, node]))
  const copies = listNodes(before).flatMap((node) => {
    const successor = present.get(node.id)
    return successor && isWorkReplaced(node, successor) ? [copyNode(before, node)] : []
  })
  return {
    ...before,
    windows: [...toList(before.windows), ...copies.map(({ window }) => window)],
    connections: [...toList(before.connections), ...copies.flatMap(({ connections }) => connections)],
  }
}

function isWorkReplaced(node: StoredNode, successor: StoredNode): boolean {
  if (node.type === 'composition') {
    const { clips } = toRecord(node.data)
    return toList(clips).length > 0 && !isEqual(clips, toRecord(successor.data).clips)
  }
  return (['text', 'script'] as const).some((kind) => {
    const hash = contentHashOf(node, kind)
    return hash !== undefined && hash !== contentHashOf(successor, kind)
  })
}

function copyNode({ connections }: JsonRecord, node: StoredNode): { window: JsonRecord; connections: JsonRecord[] } {
  // The clips stay with the storyboard that is on the canvas.
  const shotIds = scriptOf(node)?.shots.map(({ id }) => [id, createId('script-shot')] as const) ?? []
  const ids = new Map([[node.id, createId('window')] as const, ...shotIds])
  const own = toList(connections)
    .filter(isRecord)
    .filter(({ fromWindowId, toWindowId }) => fromWindowId === node.id || toWindowId === node.id)
  const copy = rewriteJsonValue(
    withoutForeignProductionReferences(node, () => false),
    ids,
  )
  return {
    // Where it hides neither the node nor itself behind that.
    window: { ...copy, ...Object.fromEntries(['x', 'y', 'zIndex'].map((key) => [key, Number(node[key] ?? 0) + COPY_OFFSET])) },
    connections: own.map((connection) => ({ ...rewriteJsonValue(connection, ids), id: createId('connection') })),
  }
}

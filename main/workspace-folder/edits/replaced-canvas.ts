import { createId } from '#schema/canvas/create-id'
import { isWorkLost } from '#schema/canvas/replaced-work/index'
import { isRecord, type JsonRecord, toList, toRecord, toText } from '#schema/record-reading'
import { rewriteJsonValue } from '#schema/worlds/reference-rewriting'
import { listNodes, type StoredNode } from '../projects/node-content'
import { copyWithOwnIdentities } from '../recycle-bin'

const COPY_OFFSET = 36

/**
 * The canvas as it was, with a copy of every node whose work another canvas has replaced in one of the same identity. The copies have identities of their own, so that they go to the recycle bin, and come back from there beside the node.
 */
export function withReplacedWork(before: JsonRecord, after: JsonRecord): JsonRecord {
  const present = new Map(listNodes(after).map((node) => [node.id, node]))
  const copies = listNodes(before).flatMap((node) => {
    const successor = present.get(node.id)
    return successor && isWorkLost(toText(node.type), {}, toRecord(node.data), toRecord(successor.data)) ? [copyNode(before, node)] : []
  })
  return {
    ...before,
    windows: [...toList(before.windows), ...copies.map(({ window }) => window)],
    connections: [...toList(before.connections), ...copies.flatMap(({ connections }) => connections)],
  }
}

function copyNode({ connections }: JsonRecord, node: StoredNode): { window: JsonRecord; connections: JsonRecord[] } {
  const { copy, ids } = copyWithOwnIdentities(node)
  const own = toList(connections)
    .filter(isRecord)
    .filter(({ fromWindowId, toWindowId }) => fromWindowId === node.id || toWindowId === node.id)
  return {
    // Where it hides neither the node nor itself behind that.
    window: { ...copy, ...Object.fromEntries(['x', 'y', 'zIndex'].map((key) => [key, Number(node[key] ?? 0) + COPY_OFFSET])) },
    connections: own.map((connection) => ({ ...rewriteJsonValue(connection, ids), id: createId('connection') })),
  }
}

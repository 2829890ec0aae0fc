import { toText } from '../record-reading'
import type { CanvasConnection, CanvasWindow } from './canvas-document'
import { createId } from './create-id'

/**
 * Joins the wanted nodes to a video node. Of the other connections into it only those from managed nodes go: what the user
 * connected by hand stays.
 */
export function syncScriptVideoReferenceConnections(input: {
  connections: CanvasConnection[]
  videoWindowId: string
  /** The nodes whose connections the script workflows look after. */
  connectedReferenceWindowIds: ReadonlySet<string>
  desiredReferenceWindowIds: ReadonlySet<string>
  now: string
}): CanvasConnection[] {
  const { videoWindowId, connectedReferenceWindowIds, desiredReferenceWindowIds } = input
  const kept = input.connections.filter(
    ({ fromWindowId, toWindowId }) =>
      toWindowId !== videoWindowId || !connectedReferenceWindowIds.has(fromWindowId) || desiredReferenceWindowIds.has(fromWindowId),
  )
  const connected = new Set(kept.filter(({ toWindowId }) => toWindowId === videoWindowId).map(({ fromWindowId }) => fromWindowId))
  const missing = [...desiredReferenceWindowIds].filter((id) => !connected.has(id))
  return replaceConnections(
    input.connections,
    kept,
    missing.map((id) => connect(id, videoWindowId, input.now)),
  )
}

/** Joins every video made from a script to that script's node, and to no other script's. */
export function syncScriptVideoOwnershipConnections(input: {
  connections: CanvasConnection[]
  windows: readonly CanvasWindow[]
  now: string
}): CanvasConnection[] {
  const scriptIds = new Set(input.windows.filter(({ type }) => type === 'script').map(({ id }) => id))
  const ownerByVideoId = new Map(
    input.windows
      .filter(({ type }) => type === 'video-generation')
      .map((window) => [window.id, toText(window.data.sourceScriptWindowId)] as const)
      .filter(([, ownerId]) => scriptIds.has(ownerId)),
  )
  const connected = new Set<string>()
  const kept = input.connections.filter(({ fromWindowId, toWindowId }) => {
    const ownerId = ownerByVideoId.get(toWindowId)
    if (ownerId === fromWindowId) connected.add(toWindowId)
    return ownerId === undefined || ownerId === fromWindowId || !scriptIds.has(fromWindowId)
  })
  const missing = [...ownerByVideoId].filter(([videoId]) => !connected.has(videoId))
  return replaceConnections(
    input.connections,
    kept,
    missing.map(([videoId, ownerId]) => connect(ownerId, videoId, input.now)),
  )
}

function connect(fromWindowId: string, toWindowId: string, createdAt: string): CanvasConnection {
  return { id: createId('connection'), fromWindowId, toWindowId, createdAt }
}

function replaceConnections(connections: CanvasConnection[], kept: CanvasConnection[], added: CanvasConnection[]): CanvasConnection[] {
  return kept.length === connections.length && added.length === 0 ? connections : [...kept, ...added]
}

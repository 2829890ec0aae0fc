import { toText } from '../record-reading'
import type { CanvasConnection, CanvasWindow } from './canvas-document'
import { indexTargets } from './canvas-index'
import { createId } from './create-id'

export interface ScriptVideoReferences {
  /** The nodes whose connections the script workflows look after. */
  managed: ReadonlySet<string>
  desired: ReadonlySet<string>
}

/**
 * Joins the desired nodes to a video node. Of the other connections into it only those from managed nodes go: what the user
 * connected by hand stays.
 */
export function syncScriptVideoReferenceConnections(input: {
  connections: CanvasConnection[]
  videoWindowId: string
  connectedReferenceWindowIds: ReadonlySet<string>
  desiredReferenceWindowIds: ReadonlySet<string>
  now: string
}): CanvasConnection[] {
  const references = { managed: input.connectedReferenceWindowIds, desired: input.desiredReferenceWindowIds }
  return syncReferenceConnections(input.connections, new Map([[input.videoWindowId, references]]), input.now)
}

/** The same for many video nodes, whose ids are the keys. */
export function syncReferenceConnections(
  connections: CanvasConnection[],
  references: ReadonlyMap<string, ScriptVideoReferences>,
  now: string,
): CanvasConnection[] {
  const kept = connections.filter(({ fromWindowId, toWindowId }) => {
    const video = references.get(toWindowId)
    return !video?.managed.has(fromWindowId) || video.desired.has(fromWindowId)
  })
  const targets = indexTargets(kept)
  const missing = [...references].flatMap(([videoId, { desired }]) =>
    [...desired].filter((id) => !targets.get(id)?.includes(videoId)).map((id) => connect(id, videoId, now)),
  )
  return replaceConnections(connections, kept, missing)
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

import { toText } from '../record-reading'
import type { CanvasConnection, CanvasWindow } from './canvas-document'
import { createId } from './create-id'

export interface ScriptVideoReferences {
  /** The nodes whose connections the script workflows look after. */
  managed: Iterable<string>
  desired: Iterable<string>
  /** The desired nodes of the last time. The user has disconnected those that aren't connected now, and they stay so. */
  known: readonly string[]
}

/**
 * Joins the desired nodes to the video nodes whose ids are the keys. Of the other connections into them only those from managed
 * nodes go: what the user connected by hand stays. A character that every script of a large canvas has a node for gives tens of
 * thousands of these connections, so that each is looked up once.
 */
export function syncReferenceConnections(
  connections: CanvasConnection[],
  references: ReadonlyMap<string, ScriptVideoReferences>,
  now: string,
): CanvasConnection[] {
  const sourcesByVideo = new Map([...references].map(([videoId, sources]) => [videoId, markSources(sources)]))
  const kept = connections.filter(({ fromWindowId, toWindowId }) => {
    const sources = sourcesByVideo.get(toWindowId)
    const state = sources?.get(fromWindowId)
    if (state === 'missing') sources?.set(fromWindowId, 'connected')
    return state !== 'outdated'
  })
  const added = [...sourcesByVideo].flatMap(([videoId, sources]) =>
    [...sources].flatMap(([id, state]) => (state === 'missing' ? connect(id, videoId, now) : [])),
  )
  return replaceConnections(connections, kept, added)
}

function markSources({ managed, desired, known }: ScriptVideoReferences): Map<string, 'missing' | 'connected' | 'outdated'> {
  const sources = new Map<string, 'missing' | 'connected' | 'outdated'>()
  for (const id of desired) sources.set(id, known.includes(id) ? 'connected' : 'missing')
  for (const id of managed) if (!sources.has(id)) sources.set(id, 'outdated')
  return sources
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

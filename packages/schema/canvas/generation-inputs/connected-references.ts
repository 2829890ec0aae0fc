import type { ImageReference, VideoReference } from '../../generation/media-requests'
import type { CanvasConnection, CanvasDocument, CanvasWindow } from '../canvas-document'
import { indexInputs, indexWindows } from '../canvas-index'
import { toImageReferenceInput, toVideoReferenceInput } from './node-references'
import { getPromptMentionReferenceWindowIds } from './prompt-mentions'
import { orderConnectionsByPromptMentions } from './reference-order'
import { firstOfEach, generationReferenceDedupeKey } from './request-references'

export type CanvasGraph = Pick<CanvasDocument, 'windows' | 'connections'>

/** The connections into a node, each with the node that it comes from. */
export function listNodeInputs(nodeId: string, document: CanvasGraph): { connection: CanvasConnection; source: CanvasWindow }[] {
  const windows = indexWindows(document.windows)
  return (indexInputs(document.connections).get(nodeId) ?? []).flatMap((connection) => {
    const source = windows.get(connection.fromWindowId)
    return source ? { connection, source } : []
  })
}

export function getConnectedImageReferenceInputs(nodeId: string, document: CanvasGraph): ImageReference[] {
  const references = listNodeInputs(nodeId, document).flatMap(({ connection, source }) => toImageReferenceInput(connection, source) ?? [])
  return firstOfEach(references, generationReferenceDedupeKey)
}

/** A node that the prompt mentions is an input even without a connection. */
export function getConnectedVideoReferenceInputs(nodeId: string, document: CanvasGraph): VideoReference[] {
  const windows = indexWindows(document.windows)
  const mentionedIds = getPromptMentionReferenceWindowIds(windows.get(nodeId)?.data, nodeId, document)
  const connections = indexInputs(document.connections).get(nodeId) ?? []
  const implicit = mentionedIds
    .filter((id) => !connections.some(({ fromWindowId }) => fromWindowId === id))
    .map((fromWindowId) => ({ id: '', fromWindowId }))
  const references = orderConnectionsByPromptMentions([...connections, ...implicit], mentionedIds).flatMap((link) => {
    const source = windows.get(link.fromWindowId)
    return (source && toVideoReferenceInput(link, source)) ?? []
  })
  return firstOfEach(references, generationReferenceDedupeKey)
}

/** The node of a connected asset that its world no longer holds. A run would go without it. */
export function findUnavailableConnectedWorldAsset(nodeId: string, document: CanvasGraph): CanvasWindow | undefined {
  const inputs = listNodeInputs(nodeId, document)
  return inputs.find(({ source }) => source.type === 'world-asset' && source.data.availability === 'unavailable')?.source
}

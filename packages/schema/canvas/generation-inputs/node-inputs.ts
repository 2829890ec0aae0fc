import { createTovanAssetUrl } from '../../blob-hash'
import type { ReferenceMediaKind } from '../../generation/media-requests'
import { readPublicMediaUrl } from '../../generation/public-media-url'
import { type GeneratedScript, isGeneratedScript } from '../../production/generated-script'
import { setFields } from '../../production/set-fields'
import { isGenerationStyleReference } from '../../production/styles/style-images'
import { cutText, readString, toRecord, toText, toTexts } from '../../record-reading'
import type { CanvasConnection, CanvasWindow } from '../canvas-document'
import { getRenderableImageUrl, imageAddress } from '../visible-images'
import { type CanvasGraph, listNodeInputs } from './connected-references'
import { toVideoReferenceInput } from './node-references'
import { orderItemsByExplicitIds } from './reference-order'
import { firstOfEach } from './request-references'

/** An input as the strip above a node's prompt shows it. */
export interface NodeReferenceItem {
  connectionId: string
  nodeId: string
  type: CanvasWindow['type']
  title: string
  preview: string
  mediaKind?: ReferenceMediaKind
  thumbnailUrl?: string
  mediaUrl?: string
  role?: 'spatial_guide'
  removable?: false
}

/** A text that a script is written from. */
export type ScriptSourceRef = {
  nodeId: string
  kind: 'text' | 'script' | 'image' | 'video' | 'world-asset'
  title: string
  preview: string
  text: string
}

const PREVIEW_LENGTH = 120

function previewOf(text: string): string {
  const line = cutText(text.trim(), PREVIEW_LENGTH * 4).replace(/\s+/g, ' ')
  return line.length > PREVIEW_LENGTH ? `${cutText(line, PREVIEW_LENGTH)}…` : line
}

export function getNodeInputReferences(node: CanvasWindow | null | undefined, document: CanvasGraph): NodeReferenceItem[] {
  if (!node) return []
  const items = listNodeInputs(node.id, document).flatMap(({ connection, source }): NodeReferenceItem | [] => {
    const reference = toVideoReferenceInput(connection, source)
    if (reference && isGenerationStyleReference(reference)) return []
    const item = toNodeReferenceItem(connection, source)
    return isAutomaticScriptAssetConnection(connection, node.id, scriptOf(node)) ? { ...item, removable: false } : item
  })
  return orderItemsByExplicitIds(
    dedupeNodeReferenceItems(items),
    toTexts(node.data.referenceInputOrder),
    ({ connectionId }) => connectionId,
  )
}

function dedupeNodeReferenceItems<Item extends NodeReferenceItem>(items: readonly Item[]): Item[] {
  return firstOfEach(items, ({ thumbnailUrl, mediaUrl, mediaKind = 'unknown', title, nodeId }) => {
    const address = toText(thumbnailUrl) || toText(mediaUrl)
    return address ? `${mediaKind}:${address}:${title.trim().toLowerCase()}` : `node:${nodeId}`
  })
}

function toNodeReferenceItem(connection: Pick<CanvasConnection, 'id'>, source: CanvasWindow): NodeReferenceItem {
  const { text = titleOf(source), ...media } = describe(source)
  const identity = { connectionId: connection.id, nodeId: source.id, type: source.type }
  return setFields({ ...identity, title: titleOf(source), preview: previewOf(text), ...media })
}

function describe({ type, data }: CanvasWindow): Partial<NodeReferenceItem> & { text?: string } {
  const stored = (blobHash: unknown) => (toText(blobHash) ? createTovanAssetUrl(toText(blobHash)) : undefined)
  const picture = (blobHash: unknown, url: unknown) => {
    const thumbnailUrl = imageAddress({ blobHash: toText(blobHash), sourceUrl: toText(url) })
    return thumbnailUrl ? { thumbnailUrl, mediaKind: 'image' as const } : {}
  }
  switch (type) {
    case 'text-editor':
      return { text: typeof data.text === 'string' ? data.text : '' }
    case 'script':
      return { text: readString(data.script, 'summary') ?? toText(data.prompt) }
    case 'image-generation':
      return {
        text: readString(data, 'prompt', 'generationError') ?? '',
        ...picture(data.imageBlobHash, data.imageUrl),
        role: toRecord(data.generationSource).referenceRole === 'spatial_guide' ? 'spatial_guide' : undefined,
      }
    case 'video-generation':
      return { text: toText(data.prompt), mediaKind: 'video', mediaUrl: stored(data.videoBlobHash) ?? readPublicMediaUrl(data.resultUrl) }
    case 'audio':
      return { mediaKind: 'audio', mediaUrl: stored(data.audioBlobHash) }
    case 'world-asset':
      return picture(data.previewBlobHash, data.previewUrl)
    default:
      return {}
  }
}

const titleOf = ({ type, data, title }: CanvasWindow) => (type === 'world-asset' ? (readString(data, 'entityName') ?? title) : title)

const scriptOf = ({ type, data }: CanvasWindow) => (type === 'script' && isGeneratedScript(data.script) ? data.script : undefined)

/** It comes from the node of one of the script's own characters, scenes or props. */
export function isAutomaticScriptAssetConnection(
  { fromWindowId, toWindowId }: Pick<CanvasConnection, 'fromWindowId' | 'toWindowId'>,
  scriptWindowId: string,
  script: GeneratedScript | undefined,
): boolean {
  if (!script || toWindowId !== scriptWindowId) return false
  return [...script.characters, ...script.scenes, ...script.props].some(
    ({ worldAssetWindowId, imageWindowId }) => worldAssetWindowId === fromWindowId || imageWindowId === fromWindowId,
  )
}

/** What came of a script is no source of it, unless its prompt says so. */
export function getScriptSourceRefs(node: CanvasWindow | null | undefined, document: CanvasGraph): ScriptSourceRef[] {
  if (node?.type !== 'script') return []
  const mentionedIds = toTexts(node.data.promptMentionAutoReferenceWindowIds)
  return listNodeInputs(node.id, document)
    .filter(
      ({ connection, source }) =>
        mentionedIds.includes(source.id) || !isAutomaticScriptAssetConnection(connection, node.id, scriptOf(node)),
    )
    .flatMap(({ source }) => toScriptSourceRef(source) ?? [])
}

function toScriptSourceRef(node: CanvasWindow): ScriptSourceRef | undefined {
  const { type, data } = node
  const title = titleOf(node)
  const ref = (kind: ScriptSourceRef['kind'], text: string) => ({ nodeId: node.id, kind, title, preview: previewOf(text), text })
  const isMade = (blobHash: unknown, url: unknown) => toText(blobHash) || getRenderableImageUrl(toText(url))
  if (type === 'text-editor' || type === 'script') return ref(type === 'script' ? 'script' : 'text', describe(node).text ?? '')
  if (type === 'world-asset') return ref('world-asset', readString(data, 'summary', 'description') ?? title)
  if (type === 'image-generation' && isMade(data.imageBlobHash, data.imageUrl)) {
    return ref('image', readString(data, 'prompt') ?? readString(data.targetAsset, 'description', 'name') ?? title)
  }
  return type === 'video-generation' && isMade(data.videoBlobHash, data.resultUrl)
    ? ref('video', readString(data, 'prompt') ?? title)
    : undefined
}

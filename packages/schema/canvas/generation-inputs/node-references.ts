import { type ImageReference, REFERENCE_ENTITY_TYPES, type VideoReference } from '../../generation/media-requests'
import { readPublicMediaUrl } from '../../generation/public-media-url'
import type { GenerationReferenceRole } from '../../prompts/reference-bindings'
import { isOneOf, type JsonRecord, readRecord, readString, toRecord, toText } from '../../record-reading'
import type { CanvasConnection, CanvasWindow } from '../canvas-document'
import { compactImageReferenceInput, compactVideoReferenceInput, type ReferenceFields } from './request-references'

const IMAGE_TARGET_ROLES = new Map<unknown, GenerationReferenceRole>([
  ['character_sheet', 'character'],
  ['scene_ref', 'scene'],
  ['prop_ref', 'prop'],
  ['style_ref', 'style'],
  ['motion_board', 'motion'],
])

export function imageTargetKindToGenerationRole(kind: unknown): GenerationReferenceRole {
  return IMAGE_TARGET_ROLES.get(kind) ?? 'reference'
}

function worldAssetEntityTypeToGenerationRole(entityType: unknown): GenerationReferenceRole {
  const type = normalizeWorldReferenceEntityType(entityType)
  return type === 'shared_asset' ? 'asset' : (type ?? 'reference')
}

function normalizeWorldReferenceEntityType(entityType: unknown): ImageReference['worldEntityType'] {
  return isOneOf(REFERENCE_ENTITY_TYPES, entityType) ? entityType : undefined
}

/** What a prompt calls the node. Only nodes that hold a medium can be mentioned. */
export function getCanvasWindowMentionText(window: CanvasWindow): string | undefined {
  const name = mediumName(window)?.trim()
  return name ? `@${name}` : undefined
}

function mediumName({ type, title, data }: CanvasWindow): string | undefined {
  if (type === 'image-generation') return readString(data.targetAsset, 'name') ?? title
  if (type === 'world-asset') return readString(data, 'entityName') ?? title
  return type === 'audio' || type === 'video-generation' ? title : undefined
}

type Link = Pick<CanvasConnection, 'id'>

export function toImageReferenceInput(connection: Link, window: CanvasWindow): ImageReference | undefined {
  const fields = window.type === 'image-generation' ? imageFields(window) : window.type === 'world-asset' ? worldAssetFields(window) : {}
  return hasMedium(fields) ? compactImageReferenceInput({ ...originFields(connection, window), ...fields }) : undefined
}

export function toVideoReferenceInput(connection: Link, window: CanvasWindow): VideoReference | undefined {
  const fields =
    window.type === 'video-generation'
      ? videoFields(window.data)
      : window.type === 'audio'
        ? audioFields(window.data)
        : { ...toImageReferenceInput(connection, window), mediaKind: 'image' }
  return hasMedium(fields) ? compactVideoReferenceInput({ ...originFields(connection, window), ...fields }) : undefined
}

const hasMedium = ({ blobHash, url }: ReferenceFields) => Boolean(blobHash ?? url)

function mediumFields(storedHash: unknown, address?: unknown): ReferenceFields {
  const blobHash = toText(storedHash)
  return blobHash ? { blobHash } : { url: readPublicMediaUrl(address) }
}

function originFields(connection: Link, window: CanvasWindow): ReferenceFields {
  return {
    label: window.title,
    referenceName: mediumName(window),
    mentionText: getCanvasWindowMentionText(window),
    sourceWindowId: window.id,
    sourceConnectionId: connection.id,
  }
}

function imageSourceKind(source: JsonRecord, nodeType: string): string {
  return source.targetKind === 'style_ref' ? 'style_ref' : (readString(source, 'sourceKind', 'source') ?? nodeType)
}

function imageFields(window: CanvasWindow): ReferenceFields {
  const { data } = window
  const source = toRecord(data.generationSource)
  const guides = source.referenceRole === 'spatial_guide'
  return {
    ...mediumFields(data.imageBlobHash, data.imageUrl),
    sourceKind: imageSourceKind(source, window.type),
    referenceRole:
      guides || source.referenceRole === 'style' ? source.referenceRole : imageTargetKindToGenerationRole(toRecord(data.targetAsset).kind),
    referenceName: (guides ? readString(source, 'spatialGuideDescription') : undefined) ?? mediumName(window),
  }
}

function worldAssetFields(window: CanvasWindow): ReferenceFields {
  const { data } = window
  const source = readRecord(data, 'generationSource') ?? toRecord(toRecord(data.imageGeneration).generationSource)
  return {
    ...mediumFields(data.previewBlobHash, data.previewUrl),
    label: mediumName(window),
    sourceKind: imageSourceKind(source, window.type),
    referenceRole: source.referenceRole === 'style' ? 'style' : worldAssetEntityTypeToGenerationRole(data.entityType),
    worldId: data.worldId,
    worldEntityType: normalizeWorldReferenceEntityType(data.entityType),
    worldEntityId: data.entityId,
    worldAttachmentId: data.attachmentId,
    worldEntityRevision: data.entityRevision,
  }
}

function videoFields(data: JsonRecord): ReferenceFields {
  return {
    ...mediumFields(data.videoBlobHash, data.resultUrl),
    sourceKind: readString(data.generationSource, 'sourceKind') ?? 'video-generation',
    referenceRole: 'motion',
    mediaKind: 'video',
    mimeType: data.videoMimeType,
    sizeBytes: data.videoSizeBytes,
  }
}

function audioFields(data: JsonRecord): ReferenceFields {
  return {
    ...mediumFields(data.audioBlobHash),
    sourceKind: 'canvas-external-reference',
    referenceRole: 'audio',
    mediaKind: 'audio',
    mimeType: data.audioMimeType,
    sizeBytes: data.audioSizeBytes,
  }
}

import { createTovanAssetUrl } from '../blob-hash'
import { isRecord, type JsonRecord, toList, toRecord } from '../record-reading'
import { type CollectionCoverMedia, selectCollectionCoverMedia } from './cover-media'
import { imageAddress, resolveVisibleWorldAssetImageSource, visibleImageGenerationUrl } from './visible-images'

/** The newest images and videos on a project's canvas. What can't be read gives none. */
export function getProjectPreviewImages(document: unknown, limit?: number): CollectionCoverMedia[] {
  const nodes = toList(toRecord(document).windows).filter(isRecord)
  return selectCollectionCoverMedia(
    nodes.flatMap((node) => readCoverMedia(node) ?? []),
    limit,
  )
}

function readCoverMedia(node: JsonRecord): CollectionCoverMedia | null {
  const { type, title, updatedAt, data } = node
  if (!isRecord(data)) return null
  const generation = type === 'world-asset' ? toRecord(data.imageGeneration) : {}
  const facts = {
    alt: firstText(data.instanceName, data.entityName, title, data.prompt),
    createdAt: firstText(...['completedAt', 'startedAt', 'queuedAt'].flatMap((key) => [generation[key], data[key]]), updatedAt),
  }
  if (type === 'video-generation') {
    const videoBlobHash = firstText(data.videoBlobHash)
    const src = videoBlobHash ? createTovanAssetUrl(videoBlobHash) : firstText(data.resultUrl)
    if (!src) return null
    // The poster of an earlier video would show another film.
    const posterBlobHash = videoBlobHash && data.videoPosterSourceBlobHash === videoBlobHash ? firstText(data.videoPosterBlobHash) : ''
    const poster = posterBlobHash ? createTovanAssetUrl(posterBlobHash) : undefined
    return { kind: 'video', src, poster, videoBlobHash: videoBlobHash || undefined, ...facts }
  }
  const src = imageOf(type, data)
  return src ? { kind: 'image', src, ...facts } : null
}

function imageOf(type: unknown, data: JsonRecord): string | null {
  if (type === 'world-asset') return imageAddress(resolveVisibleWorldAssetImageSource(data))
  return type === 'image-generation' ? visibleImageGenerationUrl(data) : null
}

const firstText = (...values: unknown[]): string => (values.find((value) => typeof value === 'string' && value !== '') as string) ?? ''

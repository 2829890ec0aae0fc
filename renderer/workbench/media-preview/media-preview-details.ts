import { createTovanAssetUrl } from '#schema/blob-hash'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { imageAddress, resolveVisibleWorldAssetImageSource, visibleImageGenerationUrl } from '#schema/canvas/visible-images'
import type { JsonRecord } from '#schema/record-reading'

/** The picture or film that a node shows. */
export interface CanvasNodeMediaPreviewDetails {
  kind: 'image' | 'video'
  src: string
  poster?: string | undefined
  /** Of a stored video, which can be looked at frame by frame. */
  videoBlobHash?: string | undefined
}

/** What a world's node shows now: its data with what the world says of the asset. Null when the asset is gone. */
export type ResolveWorldAssetData = (data: JsonRecord) => JsonRecord | null

/** Null for a node without media to show. */
export function resolveCanvasNodeMediaPreviewDetails(
  { type, data }: Pick<CanvasWindow, 'type' | 'data'>,
  resolveWorldAssetData: ResolveWorldAssetData = unlessUnavailable,
): CanvasNodeMediaPreviewDetails | null {
  if (type === 'video-generation') return resolveVideo(data)
  const src = resolveImage(type, data, resolveWorldAssetData)
  return src ? { kind: 'image', src } : null
}

function resolveImage(type: string, data: JsonRecord, resolveWorldAssetData: ResolveWorldAssetData): string | null {
  if (type === 'image-generation' || type === 'storyboard-guide-board') return visibleImageGenerationUrl(data)
  const asset = type === 'world-asset' ? resolveWorldAssetData(data) : null
  return asset && imageAddress(resolveVisibleWorldAssetImageSource(asset))
}

function resolveVideo(data: JsonRecord): CanvasNodeMediaPreviewDetails | null {
  const videoBlobHash = textOf(data.videoBlobHash)
  const src = videoBlobHash ? createTovanAssetUrl(videoBlobHash) : textOf(data.resultUrl)
  if (!src) return null
  // The poster of an earlier video would show another film.
  const posterBlobHash = videoBlobHash && data.videoPosterSourceBlobHash === videoBlobHash ? textOf(data.videoPosterBlobHash) : undefined
  return { kind: 'video', src, poster: posterBlobHash && createTovanAssetUrl(posterBlobHash), videoBlobHash }
}

const unlessUnavailable: ResolveWorldAssetData = (data) => (data.availability === 'unavailable' ? null : data)

const textOf = (value: unknown): string | undefined => (typeof value === 'string' && value !== '' ? value : undefined)

/*
 * Reads from a node's data which picture or film it holds, where that is loaded from and how large
 * it is. The node's type decides which fields are read, and values of the wrong type are treated
 * as absent.
 */
import { createTovanAssetUrl } from '#schema/blob-hash'
import type { CanvasSize } from '#schema/canvas/canvas-bounds'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { imageAddress } from '#schema/canvas/visible-images'
import { isPositive, type JsonRecord } from '#schema/record-reading'

export interface NodeMedia {
  /**
   * Set by the node's type alone, so an empty image node has a kind but no sourceUrl.
   */
  kind: 'image' | 'video' | undefined
  sourceUrl: string | undefined
  /** In whole pixels, when the node knows it. */
  resolution: CanvasSize | undefined
}

const NO_MEDIA: NodeMedia = { kind: undefined, sourceUrl: undefined, resolution: undefined }

/** The picture or film that a node holds. Guide boards are image nodes, too. */
export function getNodeMedia({ type, data }: Pick<CanvasWindow, 'type' | 'data'>): NodeMedia {
  if (type === 'image-generation') {
    const sourceUrl = imageAddress({ blobHash: textOf(data.imageBlobHash) ?? null, sourceUrl: textOf(data.imageUrl) ?? null }) ?? undefined
    return { kind: 'image', sourceUrl, resolution: readResolution(data.imageWidth, data.imageHeight) }
  }
  if (type !== 'video-generation') return NO_MEDIA
  return { kind: 'video', sourceUrl: getVideoUrl(data), resolution: readResolution(data.videoWidth, data.videoHeight) }
}

export function getVideoUrl(data: JsonRecord): string | undefined {
  const blobHash = textOf(data.videoBlobHash)
  // The stored file goes before resultUrl, which is used only when there is no hash.
  return blobHash ? createTovanAssetUrl(blobHash) : textOf(data.resultUrl)
}

export const textOf = (value: unknown): string | undefined => (typeof value === 'string' && value !== '' ? value : undefined)

function readResolution(width: unknown, height: unknown): CanvasSize | undefined {
  // Both sides must be positive numbers: 200.2 by 99.6 becomes 200 by 100, but 0 by 99.6 becomes
  // undefined.
  return isPositive(width) && isPositive(height) ? { width: Math.round(width), height: Math.round(height) } : undefined
}

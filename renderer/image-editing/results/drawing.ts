import type { ImageSize } from '#schema/generation/image-edit-layout'
import { assetBytesUrl } from '../../foundation/asset-bytes'

export type Drawing = OffscreenCanvasRenderingContext2D

/** `what` begins the message of a failure: "Edited image". */
export async function fetchImage(url: string, what: string, signal: AbortSignal | null = null): Promise<Blob> {
  const response = await fetch(assetBytesUrl(url), { signal })
  if (!response.ok) throw new Error(`${what} returned ${response.status}.`)
  return response.blob()
}

/** Every edit decodes in this one way, so that a photo with a rotation tag is measured, shown and cut alike. */
export async function withBitmap<Result>(image: Blob, work: (bitmap: ImageBitmap) => Result | Promise<Result>): Promise<Result> {
  const bitmap = await createImageBitmap(image)
  try {
    return await work(bitmap)
  } finally {
    bitmap.close()
  }
}

export const sizeOf = ({ width, height }: ImageSize): ImageSize => ({ width, height })

export function createDrawing({ width, height }: ImageSize, settings?: CanvasRenderingContext2DSettings): Drawing {
  const drawing = new OffscreenCanvas(width, height).getContext('2d', settings)
  if (!drawing) throw new Error('Canvas 2D context unavailable.')
  drawing.imageSmoothingQuality = 'high'
  return drawing
}

export function encodePng({ canvas }: Drawing): Promise<Blob> {
  return canvas.convertToBlob({ type: 'image/png' }).catch((cause) => {
    throw new Error('Edited image could not be encoded.', { cause })
  })
}

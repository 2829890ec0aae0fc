/*
 * Gets the picture of a canvas node ready for the clipboard. It fetches the picture that the node
 * shows, hands a PNG on untouched and redraws other formats as one, while `blobToDataUrl` packs a
 * picture into an address for use inside HTML. A node without a picture and a failed response give
 * `undefined`; a broken connection or a picture that can't be decoded rejects, so callers have to
 * catch.
 */
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { visibleImageGenerationUrl } from '#schema/canvas/visible-images'
import { assetBytesUrl } from '../../foundation/asset-bytes'

/** The picture of an image node as a PNG, the one format that every program takes from the clipboard. */
export async function getCanvasWindowClipboardImage({ type, data }: CanvasWindow): Promise<Blob | undefined> {
  const url = type === 'image-generation' && visibleImageGenerationUrl(data)
  if (!url) return undefined
  const response = await fetch(assetBytesUrl(url))
  if (!response.ok) return undefined
  const image = await response.blob()
  return image.type === 'image/png' ? image : convertImageBlobToPng(image)
}

async function convertImageBlobToPng(image: Blob): Promise<Blob> {
  const bitmap = await createImageBitmap(image)
  try {
    const canvas = new OffscreenCanvas(bitmap.width, bitmap.height)
    const context = canvas.getContext('2d')
    if (!context) throw new Error('Canvas 2D context unavailable.')
    context.drawImage(bitmap, 0, 0)
    return await canvas.convertToBlob({ type: 'image/png' }).catch((cause) => {
      throw new Error('PNG conversion failed.', { cause })
    })
  } finally {
    // Frees the pixels at once instead of waiting for garbage collection, even when drawing or
    // encoding has thrown.
    bitmap.close()
  }
}

export function blobToDataUrl(blob: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.addEventListener('load', () => resolve(reader.result as string))
    reader.addEventListener('error', () => reject(new Error('Clipboard image encoding failed.', { cause: reader.error })))
    reader.readAsDataURL(blob)
  })
}

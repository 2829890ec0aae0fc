import type { ImageOutpaintLayout, ImageRect } from '#schema/generation/image-edit-layout'
import { createDrawing, encodePng, withBitmap } from './drawing'

/** Takes a rectangle of whole pixels. */
export function renderCrop(image: Blob, crop: ImageRect): Promise<Blob> {
  return withBitmap(image, (bitmap) => {
    const drawing = createDrawing(crop)
    drawing.drawImage(bitmap, -crop.x, -crop.y)
    return encodePng(drawing)
  })
}

/** The picture on its larger, transparent frame, and the mask whose black is to be filled. */
export function createOutpaintAssets(image: Blob, { outputSize, sourceOffset: { x, y } }: ImageOutpaintLayout) {
  return withBitmap(image, async (bitmap) => {
    const [input, mask] = [createDrawing(outputSize), createDrawing(outputSize)]
    input.drawImage(bitmap, x, y)
    mask.fillRect(0, 0, outputSize.width, outputSize.height)
    mask.fillStyle = 'white'
    mask.fillRect(x, y, bitmap.width, bitmap.height)
    const [inputBlob, maskBlob] = await Promise.all([encodePng(input), encodePng(mask)])
    return { inputBlob, maskBlob }
  })
}

/** The orientation entry of EXIF data with any value but "upright", in both byte orders. A chance match only costs a conversion. */
const ROTATION_TAG = /01120003000000010{3}[2-8]|12010300010000000[2-8]/
const EXIF_BYTES = 65_536
const JPEG_START = 'ffd8'

/** Providers work on the pixels as they are stored. A photo that a tag turns has to reach them as the user sees it. */
export async function renderUprightInput(image: Blob): Promise<Blob | undefined> {
  const head = new Uint8Array(await image.slice(0, EXIF_BYTES).arrayBuffer())
  const hex = Array.from(head, (byte) => byte.toString(16).padStart(2, '0')).join('')
  if (!ROTATION_TAG.test(hex)) return undefined
  return withBitmap(image, (bitmap) => {
    const drawing = createDrawing(bitmap)
    drawing.drawImage(bitmap, 0, 0)
    // As a PNG, a phone's photo is larger than the cloud takes.
    return hex.startsWith(JPEG_START) ? drawing.canvas.convertToBlob({ type: 'image/jpeg', quality: 0.92 }) : encodePng(drawing)
  })
}

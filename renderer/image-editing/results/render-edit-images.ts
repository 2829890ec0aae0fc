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

/*
 * Makes an image fit a service's limits on bytes and side length by encoding it anew as WebP,
 * smaller in size only if a side is too long.
 */
import { readFile } from 'node:fs/promises'
import type { ReferenceUploadInput } from './reference-upload'

export interface ImageLimits {
  maxBytes: number
  maxSide?: number
}

const QUALITIES = [95, 85, 70, 50]

/** The image as a service takes it. One that fits is left as it is. */
export async function shrinkImage(
  image: ReferenceUploadInput,
  { maxBytes, maxSide = Infinity }: ImageLimits,
): Promise<ReferenceUploadInput> {
  const original = 'data' in image ? Buffer.from(image.data) : await readFile(image.currentPath())
  const { default: sharp } = await import('sharp')
  const { width, height } = await sharp(original).metadata()
  const isTooLarge = Math.max(width, height) > maxSide
  if (!isTooLarge && original.length <= maxBytes) return image
  // A 6000x3000 image with a maxSide of 4000 becomes 4000x2000; undefined keeps the dimensions.
  const side = isTooLarge ? maxSide : undefined
  const smaller = sharp(original).autoOrient().resize(side, side, { fit: 'inside', withoutEnlargement: true })
  let data = original
  // Goes from the best quality down and stops at the first that fits. When none does, the last
  // attempt is returned, whatever its length.
  for (const quality of QUALITIES) {
    data = await smaller.clone().webp({ quality }).toBuffer()
    if (data.length <= maxBytes) break
  }
  return { kind: 'image', mimeType: 'image/webp', fileName: image.fileName.replace(/\.\w+$/, '') + '.webp', data }
}

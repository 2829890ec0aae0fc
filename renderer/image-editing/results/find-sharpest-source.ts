import { createTovanAssetUrl } from '#schema/blob-hash'
import type { ImageSize } from '#schema/generation/image-edit-layout'
import type { EditSubject } from '../edited-node'
import { fetchImage, withBitmap } from './drawing'

/** The file to take pixels from: an imported picture as it came in, where that is on this device, and otherwise what the node shows. */
export async function findSharpestSource({ blobHash, originalBlobHash }: EditSubject, size: ImageSize): Promise<string> {
  if (!originalBlobHash) return blobHash
  try {
    const original = await fetchImage(createTovanAssetUrl(originalBlobHash), 'Imported image')
    const isSameSize = await withBitmap(original, ({ width, height }) => width === size.width && height === size.height)
    return isSameSize ? originalBlobHash : blobHash
  } catch {
    return blobHash
  }
}

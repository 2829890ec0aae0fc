import { join } from 'node:path'
import { ImageUploadCache } from '../cloud'
import { withCurrentAssetFile } from '../media'
import type { LocalStore } from '../store'
import type { AcquireWebpCopy } from '../store/canvas/canvas-image-optimization'

/** Large images that come onto a canvas are encoded as the cloud's references are, in a cache of their own. */
export function canvasWebpCopies(store: LocalStore): AcquireWebpCopy {
  const cache = new ImageUploadCache(join(store.userDataFolder, 'cache', 'canvas-import-images-v1'))
  return (blobHash) => withCurrentAssetFile(store, blobHash, ({ filePath, sizeBytes }) => cache.acquire(blobHash, filePath, sizeBytes))
}

import { readFile } from 'node:fs/promises'
import { parse } from 'node:path'
import type { StoredAsset } from '#schema/records/stored-asset'
import type { AssetIntake } from '../blobs/asset-intake'
import { type AssetFile, type BlobStore, knownMeasures, type Measures } from '../blobs/blob-store'
import type { StoreCore } from '../store-core'

/** A smaller WebP copy of a stored image; null where it would save too little. The file stays until the release. */
export interface WebpCopy {
  copy: { filePath: string } | null
  release(): unknown
}

/** Makes the copy from the blob's file, wherever that has moved meanwhile. */
export type AcquireWebpCopy = (blobHash: string) => Promise<WebpCopy>

export type ImportedImage = Omit<StoredAsset, keyof Measures> & Measures

/** Tells the copy from what a user has edited or generated. */
const WEBP_SOURCE = 'canvas_import_webp'
const MIN_BYTES = 512 * 1024
const MAX_BYTES = 10 * 1024 * 1024

/** A large PNG or JPEG that came onto a canvas is shown there as a smaller WebP. The image itself stays stored. */
export async function optimizeCanvasImportedImage<Image extends ImportedImage>(
  store: StoreCore & { blobs: BlobStore; assets: AssetIntake },
  image: Image,
  acquireWebpCopy: AcquireWebpCopy,
): Promise<Image & { originalImage?: StoredAsset }> {
  const { blobHash, mimeType, sizeBytes } = image
  if ((mimeType !== 'image/png' && mimeType !== 'image/jpeg') || sizeBytes <= MIN_BYTES || sizeBytes > MAX_BYTES) return image
  const { userId } = store.getAccessContext()
  const localWorkspaceId = store.getActiveLocalWorkspaceId()
  const assertSameAccess = () => {
    const isSame = store.getAccessContext().userId === userId && store.getActiveLocalWorkspaceId() === localWorkspaceId
    if (!isSame || !store.blobs.getAssetFile(blobHash)) {
      throw new Error('Desktop account or workspace changed while importing an image.')
    }
  }

  const webp = await storeWebpCopy(store.assets, image, acquireWebpCopy, assertSameAccess).catch(() => null)
  assertSameAccess()
  if (!webp) return image
  const { width, height, durationSeconds, ...original }: ImportedImage = image
  return { ...image, ...webp, originalImage: { ...original, ...knownMeasures({ width, height, durationSeconds }) } }
}

/**
 * The picture as it came in, under the hash that the canvas knows. Any other file is what it is. Only the studio that made the copy
 * knows that of the file itself; elsewhere the picture's node tells of the original.
 */
export function findImportedOriginal(
  { db, blobs }: Pick<StoreCore, 'db'> & { blobs: BlobStore },
  file: AssetFile,
  originalOfNode?: string,
): AssetFile {
  const originalBlobHash = db
    .prepare<[string, string], string>(
      `SELECT CASE WHEN json_valid(generation_source_json) AND generation_source_json ->> '$.source' = ?
        THEN generation_source_json ->> '$.originalBlobHash' END FROM asset_blobs WHERE hash = ?`,
    )
    .pluck()
    .get(WEBP_SOURCE, file.blobHash)
  const known = originalBlobHash ?? originalOfNode
  const original = known ? blobs.getAssetFile(known) : null
  return original ? { ...original, blobHash: file.blobHash } : file
}

async function storeWebpCopy(
  assets: AssetIntake,
  { blobHash, kind, fileName, width, height }: ImportedImage,
  acquireWebpCopy: AcquireWebpCopy,
  assertSameAccess: () => void,
): Promise<StoredAsset | null> {
  const lease = await acquireWebpCopy(blobHash)
  try {
    if (!lease.copy) return null
    const base64Data = await readFile(lease.copy.filePath, 'base64')
    assertSameAccess()
    return await assets.storeGeneratedAsset({
      kind,
      mimeType: 'image/webp',
      base64Data,
      fileName: `${parse(fileName).name}.webp`,
      width,
      height,
      generationSource: { source: WEBP_SOURCE, originalBlobHash: blobHash },
    })
  } finally {
    await lease.release()
  }
}

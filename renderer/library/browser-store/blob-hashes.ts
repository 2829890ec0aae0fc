import { isBlobHash } from '#schema/blob-hash'
import { collectWorldStyleReferenceBlobHashes } from '#schema/production/world-style'
import type { WorldBundle } from '#schema/records/world'

const BLOB_ADDRESS = 'tovan://blob/'

/** Every file that a world shows or plays, in first-seen order. */
export function collectBrowserBundleBlobHashes(bundle: WorldBundle): string[] {
  const { characters, characterAssets, sceneAssets, propAssets, sharedAssets, assetImageVersions, world } = bundle
  const images = [...characterAssets, ...sceneAssets, ...propAssets, ...sharedAssets, ...assetImageVersions]
  const hashes: unknown[] = [
    ...characters.flatMap(({ primarySheetBlobHash, voiceProfile: { sampleBlobHash, voiceSampleBlobHash, blobHash } }) => [
      primarySheetBlobHash,
      sampleBlobHash,
      voiceSampleBlobHash,
      blobHash,
    ]),
    ...images.map(({ blobHash }) => blobHash),
    ...collectWorldStyleReferenceBlobHashes(world.style),
  ]
  return [...new Set(hashes.filter(isBlobHash))]
}

/** Every hash inside the texts of a JSON value, also in the middle of one. */
export function collectBrowserJsonBlobHashes(value: unknown): string[] {
  const found = new Set<string>()
  JSON.stringify(value, (_key, item: unknown) => {
    if (typeof item !== 'string') return item
    for (const hash of item.match(/sha256:[0-9a-f]{64}/gi) ?? []) found.add(hash.toLowerCase())
    const addressed = item.startsWith(BLOB_ADDRESS) ? decode(item.slice(BLOB_ADDRESS.length)).toLowerCase() : ''
    if (isBlobHash(addressed)) found.add(addressed)
    return item
  })
  return [...found]
}

/** How a package without media lists them. */
export function listMissingBlobs(blobHashes: readonly string[]) {
  return blobHashes.map((hash) => ({ hash, packagePath: `blobs/sha256/${hash.slice('sha256:'.length)}`, included: false }))
}

function decode(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    return ''
  }
}

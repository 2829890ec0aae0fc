import { type JsonRecord, readString } from '../record-reading'
import type { AssetAttachmentRecord, WorldBundle } from '../records/world'

type Picture = Pick<AssetAttachmentRecord, 'blobHash' | 'generationSource'>

/** What the picture was drawn from. A refined one looks like the one that it was made from, and tells no style of its own. */
export function findDrawnSource(source: JsonRecord | undefined, bundle: WorldBundle): JsonRecord | undefined {
  const { characterAssets, sceneAssets, propAssets, assetImageVersions } = bundle
  return followRefinements(source, () => [...characterAssets, ...sceneAssets, ...propAssets, ...assetImageVersions])
}

function followRefinements(source: JsonRecord | undefined, listPictures: () => readonly Picture[]): JsonRecord | undefined {
  const base = readString(source?.assetRefinement, 'baseBlobHash')
  if (!base) return source
  const pictures = listPictures()
  const others = pictures.filter(({ blobHash }) => blobHash !== base)
  return followRefinements(pictures.find(({ blobHash }) => blobHash === base)?.generationSource, () => others)
}

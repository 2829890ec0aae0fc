import { createTovanAssetUrl } from '../blob-hash'
import { isGenerationStyleReference } from '../production/styles/style-images'
import { isRecord, type JsonRecord, readRecord, toRecord, toText } from '../record-reading'
import type { AssetAttachmentRecord } from '../records/world'

/** Where a picture is: in the store, at an address, or nowhere. */
export interface ImageSource {
  blobHash: string | null
  sourceUrl: string | null
}

const NOWHERE: ImageSource = { blobHash: null, sourceUrl: null }

/** The address of an image node's picture. Null when there is none, or when it only shows a style. */
export function visibleImageGenerationUrl(data: JsonRecord): string | null {
  const image = { blobHash: textOf(data.imageBlobHash), sourceUrl: textOf(data.imageUrl) }
  const targetKind = readRecord(data, 'targetAsset')?.kind
  return showsStyle(image, toRecord(data.generationSource), targetKind) ? null : imageAddress(image)
}

const IMPORTS = ['canvas_external_drop', 'canvas_clipboard', 'canvas_upload_replace']

/** The picture as it came in, where an image node shows a smaller copy of it. */
export function importedOriginalOf({ generationSource }: JsonRecord): string | undefined {
  const { source, originalBlobHash } = toRecord(generationSource)
  return IMPORTS.includes(toText(source)) ? toText(originalBlobHash) || undefined : undefined
}

/** As `visibleImageGenerationUrl`, for an image attached to a character, scene or prop. */
export function visibleStoredImageUrl(
  attachment: Pick<AssetAttachmentRecord, 'blobHash' | 'previewUrl' | 'generationSource'> | null | undefined,
): string | null {
  if (!attachment) return null
  const { blobHash, previewUrl, generationSource } = attachment
  if (showsStyle({ blobHash, sourceUrl: previewUrl }, toRecord(generationSource))) return null
  return blobHash ? createTovanAssetUrl(blobHash) : previewUrl || null
}

/** The picture of a world asset's node: the world's own, or else the result of the node's last generation. */
function resolveWorldAssetImageSource(data: JsonRecord): ImageSource {
  const canonical = { blobHash: textOf(data.previewBlobHash), sourceUrl: textOf(data.previewUrl) }
  if (canonical.blobHash || canonical.sourceUrl) return canonical
  const generation = toRecord(data.imageGeneration)
  if (data.availability === 'unavailable' || generation.status !== 'complete' || generation.assetStoreError) return NOWHERE
  return { blobHash: textOf(generation.imageBlobHash), sourceUrl: textOf(generation.imageUrl) }
}

/** Likewise, but nowhere when the picture only shows a style. */
export function resolveVisibleWorldAssetImageSource(data: JsonRecord): ImageSource {
  const image = resolveWorldAssetImageSource(data)
  const source = isRecord(data.generationSource) ? data.generationSource : toRecord(readRecord(data, 'imageGeneration')?.generationSource)
  return showsStyle(image, source) ? NOWHERE : image
}

export function imageAddress({ blobHash, sourceUrl }: ImageSource): string | null {
  return blobHash ? createTovanAssetUrl(blobHash) : getRenderableImageUrl(sourceUrl)
}

/** Null for no address, and for the drawing that stood in for images before there was a generator. */
export function getRenderableImageUrl(url: string | null | undefined): string | null {
  return url && !isLegacyMockImageUrl(url) ? url : null
}

function showsStyle({ blobHash, sourceUrl }: ImageSource, source: JsonRecord, targetKind?: unknown): boolean {
  const isStyleTarget = targetKind === 'style_ref' || source.targetKind === 'style_ref'
  return isGenerationStyleReference({
    blobHash,
    url: sourceUrl,
    referenceRole: textOf(source.referenceRole),
    sourceKind: isStyleTarget ? 'style_ref' : (textOf(source.sourceKind) ?? textOf(source.source)),
  })
}

const MOCK_IMAGE_MARKS = [
  '<svg xmlns="http://www.w3.org/2000/svg" width="960" height="640"',
  '<rect width="960" height="640" fill="black"',
  'C240 430 360 470 492 380',
]

function isLegacyMockImageUrl(url: string): boolean {
  if (!url.startsWith('data:image/svg+xml')) return false
  try {
    const drawing = decodeURIComponent(url)
    return MOCK_IMAGE_MARKS.every((mark) => drawing.includes(mark))
  } catch {
    return false
  }
}

const textOf = (value: unknown): string | null => (typeof value === 'string' && value ? value : null)

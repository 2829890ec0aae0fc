/*
 * Condenses a world's bundle into what its card needs: a choice of cover images and three counts.
 * Attachments become images named after their owner, older character sheets fill gaps, and
 * `selectCollectionCoverMedia` makes the final choice within the limit.
 */
import { visibleStoredImageUrl } from '#schema/canvas/visible-images'
import type { AssetAttachmentRecord, WorldBundle } from '#schema/records/world'
import { type CollectionCoverMedia, selectCollectionCoverMedia } from '#schema/canvas/cover-media'

/** What a world's card shows of it. */
export interface WorldPreviewSummary {
  images: CollectionCoverMedia[]
  characterCount: number
  sceneCount: number
  propCount: number
}

type ImageRecord = Pick<AssetAttachmentRecord, 'blobHash' | 'previewUrl' | 'generationSource' | 'createdAt'>

export function getWorldPreviewSummary(bundle: WorldBundle, limit?: number): WorldPreviewSummary {
  // Archived and deleted assets don't count: of three scenes with one archived, the card says 2.
  const count = (assets: readonly { status: string }[]) => assets.filter(({ status }) => !['deleted', 'archived'].includes(status)).length
  return {
    images: getWorldPreviewImages(bundle, limit),
    characterCount: count(bundle.characters),
    sceneCount: count(bundle.scenes),
    propCount: count(bundle.props),
  }
}

/** The newest images of its characters, scenes and props. Its style references are none of them. */
function getWorldPreviewImages(bundle: WorldBundle | null | undefined, limit?: number): CollectionCoverMedia[] {
  if (!bundle) return []
  const { characters, characterAssets, scenes, sceneAssets, props, propAssets } = bundle
  const imagesOf = (entities: readonly { id: string; name: string }[], attachments: readonly AssetAttachmentRecord[]) => {
    // An attachment whose owner isn't in the bundle still gives an image, with an empty
    // alternative text.
    const names = new Map(entities.map(({ id, name }) => [id, name]))
    return attachments.map((attachment) => createWorldPreviewImage(attachment, names.get(attachment.parentId) ?? ''))
  }
  // Characters with at least one attachment that can be shown. An attachment without a visible
  // image doesn't count, so it can't keep the older sheet from standing in.
  const shown = new Set(characterAssets.filter((attachment) => visibleStoredImageUrl(attachment)).map(({ parentId }) => parentId))
  // Characters of early versions have their sheet in their own record.
  const sheets = characters.map(({ id, name, primarySheetBlobHash, createdAt }) => {
    // Skipping these characters keeps a sheet from appearing twice, once as an attachment and once
    // from the record.
    if (!primarySheetBlobHash || shown.has(id)) return null
    return createWorldPreviewImage({ blobHash: primarySheetBlobHash, previewUrl: null, generationSource: {}, createdAt }, name)
  })
  const images = [...imagesOf(characters, characterAssets), ...imagesOf(scenes, sceneAssets), ...imagesOf(props, propAssets), ...sheets]
  return selectCollectionCoverMedia(
    images.filter((image) => image !== null),
    limit,
  )
}

/** Null for a record without an image to show. */
function createWorldPreviewImage(record: ImageRecord, name: string): CollectionCoverMedia | null {
  const src = visibleStoredImageUrl(record)
  return src ? { kind: 'image', src, alt: name, createdAt: record.createdAt } : null
}

import { BUNDLED_STYLE_IMAGE_HASHES } from './style-image-hashes'

/** What these rules read of a reference in a generation request. */
export interface MediaReference {
  blobHash?: string | null
  url?: string | null
  /** An image when absent. */
  mediaKind?: string | null
  referenceRole?: string | null
  /** Where the reference came from. */
  sourceKind?: string | null
}

/**
 * For each image of a request, counted from 1 as prompts count them, its new position once the style images are gone;
 * null for a style image.
 */
export type ImageIndexMap = ReadonlyMap<number, number | null>

export interface ContentReferences<T> {
  references: T[]
  imageIndexes: ImageIndexMap
  omittedCount: number
}

/** Roles of pictures that show a subject, which a shipped style example never does. */
export const CONTENT_ROLES = ['character', 'scene', 'prop', 'spatial_guide', 'continuity']

/** Whether the medium only shows a look. The look reaches generators as text; the medium itself never does. */
export function isGenerationStyleReference(reference: MediaReference): boolean {
  const role = reference.referenceRole?.trim().toLowerCase()
  return (
    role === 'style' ||
    role === 'style_ref' ||
    /(?:^|[:_-])style(?:$|[:_-])/i.test(reference.sourceKind?.trim() ?? '') ||
    isBundledStyleImage(reference)
  )
}

/** Whether the medium is one of the style examples that ship with the program. */
export function isBundledStyleImage({ blobHash, url }: MediaReference): boolean {
  if (BUNDLED_STYLE_IMAGE_HASHES.has(blobHash?.trim() ?? '')) return true
  // A picture that is written out in its address is long to search, and names no other.
  if (!url || url.startsWith('data:')) return false
  const hash = /sha256:[0-9a-f]{64}/i.exec(decodeUrl(url))?.[0]
  return hash !== undefined && BUNDLED_STYLE_IMAGE_HASHES.has(hash.toLowerCase())
}

/** The references without the style images; throws when one picture would have to be both style and content. */
export function filterGenerationContentReferences<T extends MediaReference>(references: readonly T[]): ContentReferences<T> {
  const styles = new Set(references.filter(isGenerationStyleReference))
  const styleIdentities = new Set([...styles].map(identityOf).filter(Boolean))
  const imageIndexes = new Map<number, number | null>()
  let images = 0
  for (const reference of references) {
    const isStyle = styles.has(reference)
    if (!isStyle && styleIdentities.has(identityOf(reference))) {
      throw new Error('The same image cannot be both a style example and a content reference.')
    }
    if (isStyle && isBundledStyleImage(reference) && showsContent(reference)) {
      throw new Error('A bundled style example cannot be used as a content reference. Choose the actual subject image.')
    }
    if ((reference.mediaKind ?? 'image') !== 'image') continue
    if (!isStyle) images += 1
    imageIndexes.set(imageIndexes.size + 1, isStyle ? null : images)
  }
  const kept = references.filter((reference) => !styles.has(reference))
  return { references: kept, imageIndexes, omittedCount: references.length - kept.length }
}

function showsContent({ referenceRole, sourceKind }: MediaReference): boolean {
  return CONTENT_ROLES.includes(referenceRole ?? '') || sourceKind === 'asset_refinement_base'
}

function identityOf({ blobHash, url }: MediaReference): string {
  return blobHash?.trim() || url?.trim() || ''
}

function decodeUrl(url: string): string {
  try {
    return decodeURIComponent(url)
  } catch {
    return url
  }
}

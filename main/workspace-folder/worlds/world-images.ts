/*
 * Gathers what stands for each character, scene, prop and draft of a world into one map, from the
 * world's bundle and the store's drafts. Both sources are brought into the same shape, so the key,
 * title and folder helpers treat an asset and a draft alike.
 */
import { WORLD_ASSET_KINDS, type WorldAssetKind, type WorldBundle } from '#schema/records/world'
import type { LocalStore } from '../../store'
import { type WorldAsset, worldAssetDirectoryNames } from '../formats'
import { safeSegment } from '../paths'

/** A character, scene, prop or draft, with the image that stands for it in the folder. */
export interface WorldImage extends Pick<WorldAsset, 'kind' | 'entityId'> {
  name: string
  blobHash: string | undefined
}

const DRAFT_NAME = 'World Draft'

export function imageKey({ kind, entityId }: Pick<WorldAsset, 'kind' | 'entityId'>): string {
  return `${kind}:${entityId}`
}

/** By `imageKey`. */
export function listWorldImages(store: LocalStore, bundle: WorldBundle): Map<string, WorldImage> {
  const assets = WORLD_ASSET_KINDS.flatMap((kind) =>
    bundle[`${kind}s`].map((entity): WorldImage => {
      // Not each kind has a primary sheet. A missing or null one falls through to the newest
      // image, and an entity without that too is still listed, with an undefined hash.
      const sheet = 'primarySheetBlobHash' in entity ? entity.primarySheetBlobHash : null
      return { kind, entityId: entity.id, name: entity.name, blobHash: sheet ?? findNewestImage(bundle, kind, entity.id) }
    }),
  )
  const drafts = store.drafts
    .listDraftAssets({ worldId: bundle.world.id })
    .map(({ id, label, blobHash }): WorldImage => ({ kind: 'draft', entityId: id, name: label ?? DRAFT_NAME, blobHash }))
  return new Map([...assets, ...drafts].map((image) => [imageKey(image), image]))
}

export function imageTitle({ kind, name }: Pick<WorldImage, 'kind' | 'name'>): string {
  return safeSegment(name, kind === 'draft' ? DRAFT_NAME : kind)
}

/** From the world's folder, in which the drafts lie. */
export function imageFolderName(kind: WorldAsset['kind']): string {
  return kind === 'draft' ? '' : worldAssetDirectoryNames[kind]
}

function findNewestImage(bundle: WorldBundle, kind: WorldAssetKind, entityId: string): string | undefined {
  // A character is shown by its sheets alone, the others by whatever is no generation reference, a
  // null role included.
  const shows = (role: string | null) => (kind === 'character' ? role === 'character_sheet' : role !== 'generation_reference')
  // The filter makes a new array, so sorting leaves the bundle's own order untouched.
  return bundle[`${kind}Assets`]
    .filter(({ parentId, role }) => parentId === entityId && shows(role))
    .sort((one, other) => one.createdAt.localeCompare(other.createdAt))
    .at(-1)?.blobHash
}

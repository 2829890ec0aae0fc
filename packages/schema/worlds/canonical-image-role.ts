import type { WorldAssetKind } from '../records/world'

/** The role of the image that stands for an asset. */
export function canonicalImageRole(kind: WorldAssetKind): string {
  return kind === 'character' ? 'character_sheet' : 'reference'
}

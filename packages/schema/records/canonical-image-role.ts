import type { WorldAssetKind } from './world'

/** What earlier builds called the main picture of a scene or prop. */
const OLDER_NAMES = ['scene_ref', 'scene_reference', 'prop_ref', 'prop_reference']

/** The role of the image that stands for an asset. */
export function canonicalImageRole(kind: WorldAssetKind): string {
  return kind === 'character' ? 'character_sheet' : 'reference'
}

/** An asset holds one image for each role. A missing role counts as "reference", and so do its older names. */
export function countedImageRole(kind: WorldAssetKind, role: string | null | undefined): string {
  const name = role ?? 'reference'
  return kind !== 'character' && OLDER_NAMES.includes(name) ? 'reference' : name
}

export function isCanonicalImageRole(kind: WorldAssetKind, role: string | null | undefined): boolean {
  return countedImageRole(kind, role) === canonicalImageRole(kind)
}

const TARGET_KINDS = { character: 'character_sheet', scene: 'scene_ref', prop: 'prop_ref' } as const

/** What a generation calls the image that it makes for an asset. */
export function worldAssetKindToGeneratedImageTargetKind(kind: WorldAssetKind) {
  return TARGET_KINDS[kind]
}

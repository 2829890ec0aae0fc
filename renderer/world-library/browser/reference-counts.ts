/*
 * Works out how many references a node would have if the selected assets were added, and whether
 * that breaks a limit. The assets are counted first, then the node's existing counts are added,
 * then each sum is compared with its limit.
 */
import { readCharacterVoiceProfile } from '#schema/production/voices/voice-profile'
import type { AssetCard } from '#interface-rules/world-assets/index'
import type { ReferenceMediaCounts, ReferenceSelectionContext } from '../../workbench/node-actions/world-asset-choice'

export const REFERENCE_COUNT_KINDS = ['total', 'image', 'video', 'audio'] as const

export type { ReferenceMediaCounts, ReferenceSelectionContext }

/** A picture for each asset that has one, and a recording for each character that speaks. */
function countSelectedWorldAssetReferences(assets: readonly AssetCard[], context: ReferenceSelectionContext | null): ReferenceMediaCounts {
  // An asset with both a hash and an address still counts once.
  const image = assets.filter(({ previewBlobHash, previewUrl }) => previewBlobHash || previewUrl).length
  const audio = assets.filter(
    ({ id, entity }) =>
      'voiceProfile' in entity && context?.speakingCharacterIds.includes(id) && readCharacterVoiceProfile(entity.voiceProfile),
  ).length
  return { total: image + audio, image, video: 0, audio }
}

/** What the node would have with these assets. */
export function projectReferences(assets: readonly AssetCard[], context: ReferenceSelectionContext | null) {
  const counts = countSelectedWorldAssetReferences(assets, context)
  // Changes the freshly made counts in place; the context is left as it was.
  for (const kind of REFERENCE_COUNT_KINDS) counts[kind] += context?.existingCounts[kind] ?? 0
  // A limit that is null, or a missing context, counts as Infinity. Reaching a limit is allowed: 9
  // of 9 passes, 10 does not.
  const exceedsLimit = REFERENCE_COUNT_KINDS.some((kind) => counts[kind] > (context?.limits[kind] ?? Infinity))
  return { projectedCounts: counts, exceedsLimit }
}

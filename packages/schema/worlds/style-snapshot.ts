import { fingerprint } from '../fingerprint'
import type { WorldStyleProfile } from '../production/styles/world-style'
import { IMAGE_STYLE_CONTRACT_VERSION } from '../prompts/images/image-style-contract'
import { isRecord, type JsonRecord, toText, toTexts } from '../record-reading'

export type CurrentStyle = {
  profileId: string
  presetId?: string | undefined
  stylePrompt: string
  styleNegativePrompt?: string | undefined
  styleReferenceBlobHashes?: readonly string[] | undefined
  /** The profile's own list, where it differs from what was used. */
  profileStyleReferenceBlobHashes?: readonly string[] | undefined
}

/** The style that an asset's image was made in, as its generation source keeps it. */
export interface WorldAssetGenerationStyleSnapshot {
  profileId: string
  presetId?: string
  stylePrompt: string
  styleNegativePrompt: string
  styleReferenceBlobHashes: string[]
  profileStyleReferenceBlobHashes: string[]
  snapshotFingerprint: string
}

export function currentStyleOf({ id, preset, stylePrompt, negativePrompt, styleRefBlobs }: WorldStyleProfile): CurrentStyle {
  return { profileId: id, presetId: preset, stylePrompt, styleNegativePrompt: negativePrompt, styleReferenceBlobHashes: styleRefBlobs }
}

export function createWorldAssetGenerationStyleSnapshot(
  style: CurrentStyle | null | undefined,
): WorldAssetGenerationStyleSnapshot | undefined {
  return style ? readSnapshot(style, style.profileStyleReferenceBlobHashes ?? style.styleReferenceBlobHashes) : undefined
}

/** Null also for one whose fields don't match its fingerprint. */
export function resolveWorldAssetGenerationStyleSnapshot(value: unknown): WorldAssetGenerationStyleSnapshot | null {
  if (!isRecord(value)) return null
  const snapshot = readSnapshot(
    value,
    'profileStyleReferenceBlobHashes' in value ? value.profileStyleReferenceBlobHashes : value.styleReferenceBlobHashes,
  )
  return snapshot && ['', snapshot.snapshotFingerprint].includes(toText(value.snapshotFingerprint)) ? snapshot : null
}

/** Whether the image was made in another style than the world's present one. Style images don't count. */
export function isWorldAssetGenerationStyleStale(source: JsonRecord | null | undefined, style: CurrentStyle | null | undefined): boolean {
  if (!source || !style?.profileId.trim()) return false
  const hasOlderContract = toText(source.styleContractVersion) !== IMAGE_STYLE_CONTRACT_VERSION
  if (toText(source.styleSelectionMode) === 'asset_override') return hasOlderContract
  const snapshot = resolveWorldAssetGenerationStyleSnapshot(source.worldStyleSnapshot)
  if (snapshot) {
    return (['profileId', 'presetId', 'stylePrompt', 'styleNegativePrompt'] as const).some(
      (field) => toText(snapshot[field]) !== toText(style[field]),
    )
  }
  const profileId = toText(source.styleProfileId)
  return profileId !== '' && (profileId !== style.profileId.trim() || hasOlderContract)
}

function readSnapshot(style: JsonRecord, profileReferences: unknown): WorldAssetGenerationStyleSnapshot | undefined {
  const profileId = toText(style.profileId)
  if (!profileId) return undefined
  const presetId = toText(style.presetId)
  const stylePrompt = toText(style.stylePrompt)
  const styleNegativePrompt = toText(style.styleNegativePrompt)
  const used = toTexts(style.styleReferenceBlobHashes)
  const own = toTexts(profileReferences)
  return {
    profileId,
    ...(presetId && { presetId }),
    stylePrompt,
    styleNegativePrompt,
    styleReferenceBlobHashes: used,
    profileStyleReferenceBlobHashes: own,
    snapshotFingerprint: fingerprint(
      [profileId, presetId, stylePrompt, styleNegativePrompt, ...used, 'profile-references', ...own].join('\n'),
    ),
  }
}

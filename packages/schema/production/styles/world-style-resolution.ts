import { readString } from '../../record-reading'
import type { WorldSharedAssetRecord } from '../../records/world'
import { worldStyleProfileUsesCurrentPublicPresetDefinition } from './legacy-style-presets'
import { getWorldStyleCategoryNegativePrompt, getWorldStyleRenderingContract } from './rendering-medium'
import { parseWorldStyle, type WorldStyle, type WorldStyleOverride, type WorldStyleProfile } from './world-style'
import { findWorldStylePreset } from './world-style-catalogue'
import type { WorldStylePreset } from './world-style-preset'

/** A style override that asks for no style at all. */
export const noPresetStyleId = 'no_preset'

/** Marks a world's stored copy of a preset's cover, which is shown to users and never sent to a generator. */
export const bundledWorldStylePresetSource = 'bundled_world_style_preset'

export interface ResolvedWorldStyle {
  collection: WorldStyle
  profile?: WorldStyleProfile
  /** A profile was asked for that the world doesn't have. */
  usedFallback: boolean
}

/** The profile that a generation uses, with what keeps it in its preset's medium. */
export function resolveWorldStyleProfile(style: unknown, requestedProfileId?: string | null): ResolvedWorldStyle {
  const collection = parseWorldStyle(style)
  const byId = (id: string | null | undefined) => collection.profiles.find((profile) => profile.id === id)
  const requested = requestedProfileId ? byId(requestedProfileId) : undefined
  return {
    collection,
    profile: applyPresetRenderingGuardrails(requested ?? byId(collection.defaultProfileId) ?? collection.profiles[0]),
    usedFallback: Boolean(requestedProfileId) && !requested,
  }
}

export function resolveWorldStyleOverrideProfile(override: WorldStyleOverride | null | undefined): WorldStyleProfile | undefined {
  if (!override) return undefined
  const preset = findWorldStylePreset(override.preset)
  const negativePrompt = override.negativePrompt ?? preset?.negativePrompt
  return applyPresetRenderingGuardrails({
    id: `asset-style-override:${override.preset || 'custom'}`,
    name: preset?.id ?? 'Custom asset style',
    ...(override.preset && { preset: override.preset }),
    stylePrompt: override.stylePrompt ?? preset?.stylePrompt ?? '',
    ...(negativePrompt !== undefined && { negativePrompt }),
    styleRefBlobs: override.styleRefBlobs ?? [],
    ...(override.params && { params: override.params }),
  })
}

function applyPresetRenderingGuardrails<T extends WorldStyleProfile | undefined>(profile: T): T {
  if (!profile?.preset) return profile
  return {
    ...profile,
    stylePrompt: joinPromptParts(profile.stylePrompt, getWorldStyleRenderingContract(profile.preset)),
    negativePrompt: joinPromptParts(profile.negativePrompt, getWorldStyleCategoryNegativePrompt(profile.preset)),
  }
}

/** Whether a world's shared asset is a style reference image of that profile. */
export function worldStyleReferenceMatchesProfile(
  asset: Pick<WorldSharedAssetRecord, 'kind' | 'styleProfileId' | 'blobHash' | 'generationSource'>,
  profile: WorldStyleProfile,
): boolean {
  if (asset.kind !== 'style_ref') return false
  const profileId = asset.styleProfileId ?? readString(asset.generationSource, 'styleProfileId')
  if (profileId) return profileId === profile.id
  if (profile.styleRefBlobs.includes(asset.blobHash)) return true
  const { source, presetId } = asset.generationSource
  return (
    source === bundledWorldStylePresetSource &&
    Boolean(presetId) &&
    presetId === profile.preset &&
    !worldStyleProfileUsesCurrentPublicPresetDefinition(profile)
  )
}

export function createPresetStyleOverride({ id, stylePrompt, negativePrompt }: WorldStylePreset): WorldStyleOverride {
  return { preset: id, stylePrompt, negativePrompt, styleRefBlobs: [] }
}

export function createNoPresetStyleOverride(): WorldStyleOverride {
  return { preset: noPresetStyleId, stylePrompt: '', negativePrompt: '', styleRefBlobs: [] }
}

export function isNoPresetStyleOverride(override: WorldStyleOverride | null | undefined): boolean {
  return override?.preset === noPresetStyleId
}

function joinPromptParts(...parts: (string | undefined)[]): string {
  return [...new Set(parts.map((part) => part?.trim()))].filter(Boolean).join(', ')
}

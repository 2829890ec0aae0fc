import { createTovanAssetUrl } from '#schema/blob-hash'
import {
  builtinDefaultStyleProfileId,
  LEGACY_DEFAULT_NAMES,
  worldStyleProfileUsesCurrentPresetDefinition,
  worldStyleProfileUsesCurrentPublicPresetDefinition,
} from '#schema/production/styles/legacy-style-presets'
import { legacyDefaultStyleProfileId, type WorldStyleProfile } from '#schema/production/styles/world-style'
import {
  findWorldStylePreset,
  getWorldStylePresetDescription,
  getWorldStylePresetDisplayName,
} from '#schema/production/styles/world-style-catalogue'
import type { WorldStylePreset } from '#schema/production/styles/world-style-preset'
import type { Translate } from '../../foundation/texts/i18n'
import { findText, type MessageKey } from '../../foundation/texts/messages'

export const worldStylePresetCategoryFilters = ['all', 'live_action', 'premium_animation', 'art'] as const

/** The catalogue asks for keys that it builds from ids, and knows what to do when there is no text. */
const byAnyKey = (t: Translate) => (key: string) => t(key as MessageKey)

export const worldStylePresetName = (preset: WorldStylePreset, t: Translate) => getWorldStylePresetDisplayName(preset, byAnyKey(t))
export const worldStylePresetDescription = (preset: WorldStylePreset, t: Translate) => getWorldStylePresetDescription(preset, byAnyKey(t))
export const worldStylePresetPreviewUrl = (presetId: string) => new URL(`style-presets/${presetId}.webp`, document.baseURI).href

const SHIPPED_CLIPS = import.meta.glob<string>('../../style-videos/*.mp4', { eager: true, query: '?url', import: 'default' })

/** Nothing for a preset that ships no clip. */
export const worldStylePresetVideoUrl = (presetId: string): string | undefined => SHIPPED_CLIPS[`../../style-videos/${presetId}.mp4`]

/** A profile that is just its preset goes by the preset's name in the user's language. */
export function worldStyleProfileDisplayName(profile: WorldStyleProfile, t: Translate): string {
  const preset = findWorldStylePreset(profile.preset)
  if (preset && goesByPresetName(profile, preset)) return worldStylePresetName(preset, t)
  return profile.id === legacyDefaultStyleProfileId && profile.name === 'Default style' ? t('worlds.styles.legacyProfile') : profile.name
}

export function worldStyleProfileDescription(profile: WorldStyleProfile, t: Translate): string {
  const preset = unchangedPresetOf(profile)
  return preset ? worldStylePresetDescription(preset, t) : profile.stylePrompt
}

/** A style of the user's own is shown by its first example, and otherwise by the preset that it came from. */
export function worldStyleProfilePreviewUrl(profile: WorldStyleProfile): string | undefined {
  const [example] = profile.styleRefBlobs
  if (example && !unchangedPresetOf(profile)) return createTovanAssetUrl(example)
  const preset = findWorldStylePreset(profile.preset)
  return preset && worldStylePresetPreviewUrl(preset.id)
}

/** One profile for each public preset, then the world's own. */
export function uniqueWorldStyleProfilesForLibrary(profiles: readonly WorldStyleProfile[], preferredId?: string): WorldStyleProfile[] {
  const byPreset = new Map<string | undefined, WorldStyleProfile>()
  const own: WorldStyleProfile[] = []
  for (const profile of profiles) {
    if (!worldStyleProfileUsesCurrentPublicPresetDefinition(profile)) own.push(profile)
    else if (!byPreset.has(profile.preset) || profile.id === preferredId) byPreset.set(profile.preset, profile)
  }
  return [...byPreset.values(), ...own]
}

export function prioritizeSelectedStyle<Item>(items: readonly Item[], isSelected: (item: Item) => boolean): Item[] {
  const index = items.findIndex(isSelected)
  return index < 0 ? [...items] : [...items.slice(index, index + 1), ...items.toSpliced(index, 1)]
}

function goesByPresetName(profile: WorldStyleProfile, preset: WorldStylePreset): boolean {
  const key = `worlds.stylePresets.${preset.id}`
  if (profile.name === key || worldStyleProfileUsesCurrentPublicPresetDefinition(profile)) return true
  const isBuiltIn = profile.id === builtinDefaultStyleProfileId && preset.id === 'cinematic_realism'
  if (isBuiltIn && LEGACY_DEFAULT_NAMES.includes(profile.name)) return true
  const names = [preset.id, preset.displayName, ...Object.values(findText(key) ?? {})]
  return names.includes(profile.name) && worldStyleProfileUsesCurrentPresetDefinition(profile)
}

function unchangedPresetOf(profile: WorldStyleProfile): WorldStylePreset | undefined {
  return worldStyleProfileUsesCurrentPresetDefinition(profile) ? findWorldStylePreset(profile.preset) : undefined
}

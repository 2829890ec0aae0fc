import { type ReferencePolicy, type ShotReferenceStyle, withShotReferenceStyle } from '#schema/production/reference-policy'
import type { WorldStyleProfile } from '#schema/production/styles/world-style'
import { findWorldStylePreset, selectableWorldStylePresets } from '#schema/production/styles/world-style-catalogue'
import {
  createNoPresetStyleOverride,
  createPresetStyleOverride,
  isNoPresetStyleOverride,
} from '#schema/production/styles/world-style-resolution'
import { matchesSearch } from '../../foundation/matches-search'
import type { Translate } from '../../foundation/texts/i18n'
import {
  prioritizeSelectedStyle,
  uniqueWorldStyleProfilesForLibrary,
  worldStylePresetDescription,
  worldStylePresetName,
  worldStylePresetPreviewUrl,
  worldStyleProfileDescription,
  worldStyleProfileDisplayName,
  worldStyleProfilePreviewUrl,
} from './style-presentation'

// A choice of style travels as one of these texts.
export const inheritWorldStyleValue = 'style:inherit-world'
export const noPresetStyleValue = 'style:no-preset'
export const worldStyleProfileValuePrefix = 'style:world-profile:'
export const stylePresetValuePrefix = 'style:preset:'
/** Only ever shown. */
const customStyleOverrideValue = 'style:custom-override'

export interface StyleOption {
  value: string
  label: string
  description: string
  previewUrl?: string | undefined
  /** The tabs that list it. */
  views: readonly string[]
}

export interface StyleSources {
  /** Without a world only presets can be chosen. */
  isWorldBound: boolean
  profiles: readonly WorldStyleProfile[]
  defaultProfileId: string | undefined
  policy: ShotReferenceStyle | null | undefined
  allowNoPreset?: boolean
}

/** Following the world stores no style at all; a preset is stored with the texts that it has now. */
export function updatePolicyStyle(policy: ReferencePolicy | null | undefined, value: string): ReferencePolicy {
  const after = (prefix: string) => (value.startsWith(prefix) ? value.slice(prefix.length) : undefined)
  const preset = findWorldStylePreset(after(stylePresetValuePrefix))
  const styleOverride = value === noPresetStyleValue ? createNoPresetStyleOverride() : preset && createPresetStyleOverride(preset)
  return withShotReferenceStyle(policy, { styleProfileId: after(worldStyleProfileValuePrefix), styleOverride })
}

/** Without a world, only a style that was chosen is sent to the model. */
export function chosenStyleValue(sources: StyleSources): string {
  const { styleOverride, styleProfileId } = sources.policy ?? {}
  if (isNoPresetStyleOverride(styleOverride)) return noPresetStyleValue
  if (styleOverride) return styleOverride.preset ? stylePresetValuePrefix + styleOverride.preset : customStyleOverrideValue
  if (styleProfileId) return profileValue(styleProfileId, sources.isWorldBound ? defaultProfileOf(sources) : undefined)
  return sources.isWorldBound ? inheritWorldStyleValue : noPresetStyleValue
}

export function buildStyleOptions(sources: StyleSources, t: Translate): StyleOption[] {
  const defaultProfile = defaultProfileOf(sources)
  const preferredId = sources.policy?.styleProfileId ?? defaultProfile?.id
  const noPreset = {
    value: noPresetStyleValue,
    label: t('canvas.prompt.style.noPreset'),
    description: t('canvas.prompt.style.noPresetHint'),
    views: ['mine', 'all'],
  }
  return [
    ...(sources.allowNoPreset ? [noPreset] : []),
    ...uniqueWorldStyleProfilesForLibrary(sources.isWorldBound ? sources.profiles : [], preferredId).map((profile) => ({
      value: profileValue(profile.id, defaultProfile),
      label: worldStyleProfileDisplayName(profile, t),
      description: worldStyleProfileDescription(profile, t),
      previewUrl: worldStyleProfilePreviewUrl(profile),
      views: ['mine'],
    })),
    ...selectableWorldStylePresets.map((preset) => ({
      value: stylePresetValuePrefix + preset.id,
      label: worldStylePresetName(preset, t),
      description: worldStylePresetDescription(preset, t),
      previewUrl: worldStylePresetPreviewUrl(preset.id),
      views: ['all', preset.category],
    })),
  ]
}

/** The chosen one first. */
export function listStyleOptions(options: readonly StyleOption[], view: string, query: string, chosenValue: string): StyleOption[] {
  const isFound = matchesSearch(query)
  const listed = options.filter(({ views, label }) => views.includes(view) && isFound(label))
  return prioritizeSelectedStyle(listed, ({ value }) => value === chosenValue)
}

function defaultProfileOf({ profiles, defaultProfileId }: StyleSources): WorldStyleProfile | undefined {
  return profiles.find(({ id }) => id === defaultProfileId) ?? profiles[0]
}

function profileValue(profileId: string, defaultProfile: WorldStyleProfile | undefined): string {
  return profileId === defaultProfile?.id ? inheritWorldStyleValue : worldStyleProfileValuePrefix + profileId
}

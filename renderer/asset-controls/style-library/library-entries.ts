import type { WorldStyleProfile } from '#schema/production/styles/world-style'
import { findWorldStylePreset, selectableWorldStylePresets } from '#schema/production/styles/world-style-catalogue'
import type { WorldStylePreset } from '#schema/production/styles/world-style-preset'
import { publicPresetIdOf } from '#interface-rules/styles/style-changes'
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
} from '../styles/style-presentation'
import type { StyleLibraryView } from '../styles/world-style-library-navigation'

/** A card of the library: a preset, or a profile of the world. */
export interface LibraryEntry {
  id: string
  title: string
  description: string
  coverUrl: string | undefined
  clipPresetId: string | undefined
  /** Of a profile, the preset that it came from. */
  preset: WorldStylePreset | undefined
  /** Of a preset, the version that the world has saved. */
  profile: WorldStyleProfile | undefined
  current: boolean
}

/** The preset in use comes first. */
export function listPresetEntries(profiles: readonly WorldStyleProfile[], defaultId: string | undefined, t: Translate): LibraryEntry[] {
  const currentPresetId = publicPresetIdOf(profiles.find(({ id }) => id === defaultId))
  return prioritizeSelectedStyle(selectableWorldStylePresets, ({ id }) => id === currentPresetId).map((preset) => {
    const profile = profiles.findLast((saved) => publicPresetIdOf(saved) === preset.id)
    return {
      id: preset.id,
      title: worldStylePresetName(preset, t),
      description: worldStylePresetDescription(preset, t),
      coverUrl: worldStylePresetPreviewUrl(preset.id),
      clipPresetId: preset.id,
      preset,
      profile,
      current: profile !== undefined && profile.id === defaultId,
    }
  })
}

/** The default, then unchanged presets, then the user's own; the latest first among equals. */
export function listProfileEntries(profiles: readonly WorldStyleProfile[], defaultId: string | undefined, t: Translate): LibraryEntry[] {
  const rankOf = (profile: WorldStyleProfile) => (profile.id === defaultId ? 0 : publicPresetIdOf(profile) ? 1 : 2)
  const timeOf = ({ updatedAt, createdAt }: WorldStyleProfile) => updatedAt ?? createdAt ?? ''
  return uniqueWorldStyleProfilesForLibrary(profiles, defaultId)
    .toSorted((a, b) => rankOf(a) - rankOf(b) || timeOf(b).localeCompare(timeOf(a)))
    .map((profile) => ({
      id: profile.id,
      title: worldStyleProfileDisplayName(profile, t),
      description: worldStyleProfileDescription(profile, t),
      coverUrl: worldStyleProfilePreviewUrl(profile),
      clipPresetId: publicPresetIdOf(profile),
      preset: findWorldStylePreset(profile.preset),
      profile,
      current: profile.id === defaultId,
    }))
}

export function filterEntries(entries: readonly LibraryEntry[], view: StyleLibraryView, query: string): LibraryEntry[] {
  const isFound = matchesSearch(query)
  return entries.filter(
    ({ title, description, preset }) =>
      (view === 'mine' || view === 'all' || preset?.category === view) &&
      [title, description, preset?.id.replaceAll('_', ' ')].some((text) => text !== undefined && isFound(text)),
  )
}

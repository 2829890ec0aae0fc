/*
 * Brings stored style profiles in line with the presets of today. A profile is judged by its
 * texts: if they equal its preset's current texts it stays as it is, if their fingerprint is a
 * known old one it moves to the successor, and otherwise it keeps its texts and loses the preset.
 * The default profile has a separate upgrade that must run first, since the migration would strip
 * the preset by which that upgrade recognises it. The functions return new objects or the one they
 * were given, and never change their input.
 */
import { fingerprint } from '../../fingerprint'
import type { JsonRecord } from '../../record-reading'
import { builtinDefaultStylePreset } from './live-action-style-presets'
import type { WorldStyleProfile } from './world-style'
import { findWorldStylePreset, worldStylePresets } from './world-style-catalogue'
import type { WorldStylePreset } from './world-style-preset'

/** The default profile that every world without a style has. */
export const builtinDefaultStyleProfileId = 'builtin-default-cinematic-realism'
/**
 * Also the first entry of LEGACY_DEFAULT_NAMES, so a default profile that has this name but the
 * old text is still upgraded. If the name changes, the present one must stay in that list as a
 * literal.
 */
export const builtinDefaultStyleProfileName = 'Default live action'

/**
 * Stored in the params of each migrated profile. It does not decide whether a profile is migrated;
 * the comparison of texts does.
 */
const MIGRATION_VERSION = 2

/**
 * The presets of earlier releases under the preset that took their place, each with the fingerprints of the texts it
 * once had. The texts themselves are gone.
 */
const REPLACED_PRESETS: Record<string, Record<string, string[]>> = {
  cinematic_realism: { cinematic_realism: ['9569fe52'], documentary_naturalism: ['e40632fd'] },
  costume_film: {
    costume_film: ['2268f4e7'],
    costume_romance_live_action: ['512d3a97'],
    costume_intrigue_live_action: ['07bfcafe'],
    wuxia_live_action: ['d6b1a2d3'],
    xianxia_live_action: ['e6e30107'],
    historical_epic_live_action: ['313b19f0'],
  },
  urban_romance: {
    urban_romance: ['674abbdc', 'd4c56a75'],
    warm_drama: ['7a6e5910'],
    workplace_drama: ['211ff9bb'],
    youth_campus_drama: ['fcded58b'],
    warm_family_drama: ['748ad39f'],
  },
  period_short_drama: {
    period_rebirth_live_action: ['45eff86d'],
    period_short_drama: ['ed2258c9'],
    republican_era_drama: ['6a762136'],
    retro_film: ['3c16b06c'],
    hong_kong_retro_cinema: ['872f9aff'],
  },
  vfx_blockbuster: { superhero_live_action: ['a1d35629'], disaster_thriller: ['152bf0bf'] },
  neon_futurism: { neon_futurism: ['7f150b83'] },
  noir_suspense: { noir_suspense: ['0406dace'], handheld_crime_drama: ['0d849593'] },
  vertical_webtoon: { vertical_webtoon: ['dfdf8025'], modern_anime: ['fe107598'], retro_cel_anime: ['0e54b808'] },
  chinese_anime: { painterly_2_5d: ['268628d2'] },
  realistic_cg: { realistic_cg: ['487affa0'], xianxia_3d: ['098f64c4'] },
  hand_drawn_fantasy: { hand_drawn_fantasy: ['1ba31c94'] },
  fairy_tale_3d: { stylized_3d: ['d1a01d84'] },
  atmospheric_healing: { atmospheric_healing: ['5fc6aebf'], watercolor_storybook: ['89a5dcb6'] },
  premium_commercial: {
    premium_commercial: ['58ae4110'],
    beauty_commercial: ['3cd4ffba'],
    fashion_editorial: ['df8d9b62'],
    automotive_commercial: ['9197ccf4'],
    food_commercial: ['c56d8739'],
    oriental_luxury_commercial: ['9bcf80c6'],
  },
  creator_product_review: { creator_product_review: ['b53cba79'] },
  mobile_ugc: { mobile_ugc: ['6492ee4e'] },
  guofeng_ink: { guofeng_ink: ['4ce3f5cd'] },
  clay_stop_motion: { clay_stop_motion: ['6de6db8e'] },
  miniature_diorama: { miniature_diorama: ['4358f2ec'] },
}

/**
 * Turns the table round so that an old id leads straight to its successor: warm_drama gives
 * urban_romance with the definitions ['7a6e5910']. An old id may stand under one successor only,
 * because a later entry in a Map replaces an earlier one. A Map also returns undefined for names
 * such as constructor, which a stored profile may contain.
 */
const LEGACY_PRESETS = new Map(
  Object.entries(REPLACED_PRESETS).flatMap(([successor, presets]) =>
    Object.entries(presets).map(([id, definitions]) => [id, { successor, definitions }] as const),
  ),
)

/**
 * A default profile under any other name counts as renamed by the user and is not upgraded.
 */
export const LEGACY_DEFAULT_NAMES = [builtinDefaultStyleProfileName, 'Cinematic Realism', '电影级写实']
/**
 * Compared as a whole with the stored text, so it must stay exactly as it is, even when the
 * default preset is reworded.
 */
const LEGACY_DEFAULT_STYLE_PROMPT =
  'Cinematic live-action realism, natural skin texture, physically accurate materials and lighting, restrained production design, subtle 35mm film grain, controlled contrast, realistic depth of field, motivated camera movement, premium narrative film finish.'

/** Brings the default profile that earlier releases gave every world to the texts it has now. */
export function upgradeLegacyBuiltinDefaultProfile(profile: WorldStyleProfile): WorldStyleProfile {
  const { id, stylePrompt, negativePrompt } = builtinDefaultStylePreset
  // All four must hold. The id alone is not enough, since the user may have renamed the profile,
  // chosen another preset or edited the prompt while the id stayed.
  const isUntouchedDefault =
    profile.id === builtinDefaultStyleProfileId &&
    profile.preset === id &&
    LEGACY_DEFAULT_NAMES.includes(profile.name) &&
    profile.stylePrompt === LEGACY_DEFAULT_STYLE_PROMPT
  // The spread keeps images and params, and the preset needs no change because it was just found
  // equal to id. With both texts renewed, a migration that follows sees current texts and adds no
  // migration params.
  return isUntouchedDefault ? { ...profile, name: builtinDefaultStyleProfileName, stylePrompt, negativePrompt } : profile
}

/**
 * Moves a profile that still holds an old preset's texts word for word to the preset that took its place. Any other
 * profile whose texts are no longer its preset's keeps its look and loses the preset.
 */
export function migrateLegacyPresetProfile(profile: WorldStyleProfile): WorldStyleProfile {
  // Returns custom looks and up-to-date profiles as the same object. This also makes a second run
  // harmless: a moved profile now holds its successor's texts, and a detached one has no preset
  // left.
  if (!profile.preset || worldStyleProfileUsesCurrentPresetDefinition(profile)) return profile

  // Undefined for a preset that was never replaced. The optional chaining below carries that
  // through to the detaching branch.
  const legacy = LEGACY_PRESETS.get(profile.preset)
  // Checks the texts even where the old id equals the successor's. For urban_romance either of two
  // fingerprints will do, as it has had two earlier definitions.
  const holdsOldTexts = legacy?.definitions.includes(worldStyleDefinitionFingerprint(profile.stylePrompt, profile.negativePrompt))
  // If the catalogue lacks the successor, the profile is detached like an edited one, so its own
  // texts survive.
  const successor = holdsOldTexts ? findWorldStylePreset(legacy?.successor) : undefined
  if (!successor) return detachLegacyPreset(profile)

  const { id, stylePrompt, negativePrompt } = successor
  // Takes the old id from profile.preset, so params still tell where the profile came from after
  // preset is overwritten below.
  const params = withMigrationMetadata(profile.params, profile.preset)
  // The spread comes first so that the successor's values win. The profile's own id is not among
  // them, so a default that refers to that id still finds it.
  return { ...profile, name: id, preset: id, stylePrompt, negativePrompt, params }
}

/** Whether the profile still holds its preset's present texts. */
export function worldStyleProfileUsesCurrentPresetDefinition(profile: WorldStyleProfile): boolean {
  return holdsTextsOf(profile, findWorldStylePreset(profile.preset))
}

/** The same for public presets alone: only these are shown as the preset itself. */
export function worldStyleProfileUsesCurrentPublicPresetDefinition(profile: WorldStyleProfile): boolean {
  // Searches the public list directly. A profile without a preset matches no id there and gets
  // false.
  return holdsTextsOf(
    profile,
    worldStylePresets.find((preset) => preset.id === profile.preset),
  )
}

/**
 * Must build its input exactly as it was built for the fingerprints in REPLACED_PRESETS. With
 * those texts gone, the fingerprints cannot be worked out again, and a change to the separator or
 * the trimming would leave every old profile unrecognised.
 */
function worldStyleDefinitionFingerprint(stylePrompt: string, negativePrompt?: string): string {
  // A missing negative prompt counts as an empty one, so the input then ends in the line break.
  // Outer spaces are ignored here, unlike in holdsTextsOf.
  return fingerprint(`${stylePrompt.trim()}\n${negativePrompt?.trim() ?? ''}`)
}

function detachLegacyPreset(profile: WorldStyleProfile): WorldStyleProfile {
  // Leaves the key out entirely instead of setting it to undefined. Name, texts and images stay in
  // custom.
  const { preset, ...custom } = profile
  return preset ? { ...custom, params: withMigrationMetadata(profile.params, preset) } : profile
}

/**
 * Adds to the params instead of replacing them: { seed: 4 } with urban_romance becomes seed 4,
 * legacyPresetId 'urban_romance' and stylePresetMigrationVersion 2. Undefined params spread to
 * nothing, and values from an earlier migration are overwritten because the new keys come last.
 */
function withMigrationMetadata(params: JsonRecord | undefined, legacyPresetId: string): JsonRecord {
  return { ...params, legacyPresetId, stylePresetMigrationVersion: MIGRATION_VERSION }
}

/**
 * The one definition of "still uses the preset" behind both exported checks. It compares exactly,
 * so a single added character counts as an edit, and an unknown preset never matches.
 */
function holdsTextsOf(profile: WorldStyleProfile, preset: WorldStylePreset | undefined): boolean {
  // A profile may lack negativePrompt, which then equals only an empty one in the preset.
  return preset !== undefined && profile.stylePrompt === preset.stylePrompt && (profile.negativePrompt ?? '') === preset.negativePrompt
}

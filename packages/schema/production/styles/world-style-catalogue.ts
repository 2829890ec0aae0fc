import { animationStylePresets } from './animation-style-presets'
import { artStylePresets } from './art-style-presets'
import { libraryStylePresetRows, type BuiltinImageStyle } from './library-style-presets'
import { liveActionStylePresets } from './live-action-style-presets'
import type { WorldStylePreset } from './world-style-preset'

/** The presets that every world can use, in the order of the style library. */
export const worldStylePresets: readonly WorldStylePreset[] = [
  ...liveActionStylePresets.map((texts) => ({ ...texts, tier: 'core', category: 'live_action', renderingMedium: 'live_action' }) as const),
  ...animationStylePresets.map(
    (texts) => ({ ...texts, tier: 'core', category: 'premium_animation', renderingMedium: 'animation' }) as const,
  ),
  ...artStylePresets.map((texts) => ({ ...texts, tier: 'core', category: 'art', renderingMedium: 'art' }) as const),
]

export const libraryWorldStylePresets: readonly WorldStylePreset[] = libraryStylePresetRows.map(([id, basePresetId, style]) =>
  withBuiltinImageStyle(id, basePresetId, style),
)

export const selectableWorldStylePresets: readonly WorldStylePreset[] = [
  ...worldStylePresets,
  ...libraryWorldStylePresets.filter((preset) => preset.tier === 'core'),
]

const PRESETS_BY_ID = new Map([...worldStylePresets, ...libraryWorldStylePresets].map((preset) => [preset.id, preset]))

export function findWorldStylePreset(id: string | null | undefined): WorldStylePreset | undefined {
  return PRESETS_BY_ID.get(id ?? '')
}

/** The style of a still image in that language. */
export function getWorldStylePresetVisualPrompt(preset: WorldStylePreset, locale = 'zh'): string {
  return preset.visualPrompt?.[locale] ?? preset.stylePrompt
}

/** The name of the preset's folder of shipped style images; nothing for a preset that ships none. */
export function resolveWorldStyleAnchorPresetId(id: string): string | undefined {
  const preset = findWorldStylePreset(id)
  if (!preset) throw new Error(`Unknown bundled style preset: ${id}`)
  return selectableWorldStylePresets.includes(preset) ? id : undefined
}

export function getWorldStylePresetDisplayName(preset: WorldStylePreset, translate: (key: string) => string): string {
  return translated(`worlds.stylePresets.${preset.id}`, translate) ?? preset.displayName ?? preset.id
}

export function getWorldStylePresetDescription(preset: WorldStylePreset, translate: (key: string) => string): string {
  return translated(`worlds.styleDescriptions.${preset.id}`, translate) ?? ''
}

/** A library preset that stands on a public one and looks different. */
function withBuiltinImageStyle(id: string, basePresetId: string, style: BuiltinImageStyle): WorldStylePreset {
  const base = worldStylePresets.find((preset) => preset.id === basePresetId)
  if (!base) throw new Error(`Unknown builtin style preset: ${basePresetId}`)
  const { motionPrompt, ...fields } = style
  return { ...base, id, ...fields, cinematicPrompt: `${style.visualPrompt.zh}，${motionPrompt}` }
}

/** The lookup gives the key itself when there is no message. */
function translated(key: string, translate: (key: string) => string): string | undefined {
  const message = translate(key)
  return message.trim() !== '' && message !== key ? message : undefined
}

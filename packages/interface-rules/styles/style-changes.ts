import { createRandomUuid } from '#schema/random-uuid'
import { worldStyleProfileUsesCurrentPublicPresetDefinition } from '#schema/production/styles/legacy-style-presets'
import { builtinDefaultStylePreset } from '#schema/production/styles/live-action-style-presets'
import type { WorldStyle, WorldStyleProfile } from '#schema/production/styles/world-style'
import type { WorldStylePreset } from '#schema/production/styles/world-style-preset'

export interface StyleForm {
  /** Empty for a style of the user's own. */
  presetId: string
  name: string
  stylePrompt: string
  negativePrompt: string
}

export const emptyStyleForm: StyleForm = { presetId: '', name: '', stylePrompt: '', negativePrompt: '' }

export const isStyleFormComplete = ({ name, stylePrompt }: Pick<StyleForm, 'name' | 'stylePrompt'>) =>
  name.trim() !== '' && stylePrompt.trim() !== ''

/** The public preset that a profile holds unchanged. */
export function publicPresetIdOf(profile: WorldStyleProfile | undefined): string | undefined {
  return profile && worldStyleProfileUsesCurrentPublicPresetDefinition(profile) ? profile.preset : undefined
}

export function createPresetProfile(
  preset: Pick<WorldStylePreset, 'id' | 'stylePrompt' | 'negativePrompt'>,
  name: string,
): WorldStyleProfile {
  const { id, stylePrompt, negativePrompt } = preset
  const now = new Date().toISOString()
  return { id: createRandomUuid(), name, preset: id, stylePrompt, negativePrompt, styleRefBlobs: [], createdAt: now, updatedAt: now }
}

/** Profiles of one public preset are shown as one, so they go together. A world is never left without a style. */
export function removeStyleProfile(style: WorldStyle, removed: WorldStyleProfile): WorldStyle {
  const presetId = publicPresetIdOf(removed)
  const kept = style.profiles.filter((profile) => (presetId ? publicPresetIdOf(profile) !== presetId : profile.id !== removed.id))
  const profiles = kept.length > 0 ? kept : [createPresetProfile(builtinDefaultStylePreset, builtinDefaultStylePreset.id)]
  return { profiles, defaultProfileId: (profiles.find(({ id }) => id === style.defaultProfileId) ?? profiles[0])?.id }
}

/**
 * Writes the form into the profile of that id, or into a new one. The world's default stays what it is, and so does a text that others have
 * changed since the form was `opened` and the user has not.
 */
export function saveStyleForm(
  style: WorldStyle,
  profileId: string,
  form: StyleForm,
  opened?: StyleForm,
): WorldStyle | 'incomplete' | 'duplicate-name' {
  if (!isStyleFormComplete(form)) return 'incomplete'
  const name = form.name.trim()
  const isTaken = style.profiles.some((other) => other.id !== profileId && other.name.toLocaleLowerCase() === name.toLocaleLowerCase())
  if (isTaken) return 'duplicate-name'

  const now = new Date().toISOString()
  const edited = style.profiles.find(({ id }) => id === profileId)
  const readText = (field: 'stylePrompt' | 'negativePrompt') =>
    edited && form[field] === opened?.[field] ? (edited[field] ?? '') : form[field].trim()
  const saved: WorldStyleProfile = {
    ...(edited ?? { id: profileId, styleRefBlobs: [], createdAt: now }),
    name,
    stylePrompt: readText('stylePrompt'),
    negativePrompt: readText('negativePrompt') || undefined,
    updatedAt: now,
  }
  return {
    profiles: edited ? style.profiles.map((profile) => (profile === edited ? saved : profile)) : [...style.profiles, saved],
    defaultProfileId: style.defaultProfileId ?? profileId,
  }
}

/*
 * Turns loosely given request fields into the values that media providers work with: trimmed
 * prompts, known resolutions, and references in a fixed order or split into source and mask. The
 * functions share no state and can be called in any order. Unknown resolutions fall back quietly,
 * while an empty prompt or a wrong set of mask references throws.
 */
import { composeGenerationPrompt, resolveLocalImagePromptConfig } from '#schema/generation/local-image-prompt'
import type { ImageReference, VideoGenerationRequest, VideoReference } from '#schema/generation/media-requests'
import { VIDEO_RESOLUTION_IDS, type VideoResolutionId } from '#schema/generation/resolutions'
import { promptLanguage } from '#schema/prompts/prompt-text'
import { isOneOf } from '#schema/record-reading'
import type { ProviderErrorKind } from './provider-errors'

/**
 * The caller passes its own error class, so the failure carries the type of the provider in use. A
 * prompt of nothing but spaces counts as empty.
 */
export function requirePrompt(Kind: ProviderErrorKind, medium: 'Image' | 'Video', prompt: string): string {
  if (prompt.trim() === '') throw new Kind(`${medium} prompt is required.`)
  return prompt.trim()
}

export function composeImagePrompt(prompt: string, targetKind: string | undefined): string {
  return composeGenerationPrompt(prompt, resolveLocalImagePromptConfig(targetKind, prompt))
}

export function imageGenerationMode(referenceCount: number): string {
  return referenceCount > 0 ? 'image_to_image' : 'text_to_image'
}

/** The three sizes that GPT Image knows. */
export function normalizeImageResolution(resolution: string | undefined, fallback = '2K'): string {
  // The request is tried before the fallback, both trimmed and in capitals: ' 4k ' gives '4K', and
  // '8K' with the fallback '1k' gives '1K'. If neither is known, the result is '2K'.
  return [resolution, fallback].map((text) => text?.trim().toUpperCase()).find((text) => isOneOf(['1K', '2K', '4K'], text)) ?? '2K'
}

/**
 * Unlike the image size, the text is matched as it stands, without trimming or a change of case.
 */
export function normalizeVideoResolution(resolution: string | undefined): VideoResolutionId {
  return isOneOf(VIDEO_RESOLUTION_IDS, resolution) ? resolution : '720p'
}

export function isMask({ sourceKind }: ImageReference): boolean {
  return sourceKind === 'image_edit_mask'
}

export function splitMaskedImageEditReferences(Kind: ProviderErrorKind, references: readonly ImageReference[]) {
  const mask = references.find(isMask)
  const source = references.find((reference) => !isMask(reference))
  // A length of two with one of each kind rules out two masks, two sources and extras. Their order
  // doesn't matter.
  if (references.length !== 2 || !mask || !source) throw new Kind('Masked image editing requires exactly one source image and one mask.')
  return { source, mask }
}

export function allVideoReferences({ referenceImages = [], referenceMedia = [] }: VideoGenerationRequest): VideoReference[] {
  // Images come first, and a list that is absent counts as empty.
  return [...referenceImages, ...referenceMedia]
}

/** Seedance gives a speaker a voice of its own choice unless it is told not to. In the language of the prompt, like the bindings. */
export function voiceBindingInstruction(audioMarker: string, prompt: string): string {
  // Each language other than Chinese gets the English text. The marker goes into both as given.
  if (promptLanguage(prompt) === 'zh') {
    return `执行要求：遵守每一条编号的角色、画面、音色与台词绑定。每个说话者的对白、朗诵、旁白、歌唱与其他人声，只使用指定给其本人的 ${audioMarker} 槽位，不借用别人的；不得按外貌推断或换成默认音色。`
  }
  return `Provider execution: obey every numbered character/visual/voice/line binding. Generate each speaker's dialogue, recitation, narration, singing, and vocalization with the ${audioMarker} slot assigned to that speaker, and never with another's; never infer or substitute a default voice from visual appearance.`
}

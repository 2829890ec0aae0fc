import {
  normalizeCharacterAssetIdentityFacts,
  normalizePropAssetIdentityFacts,
  normalizeSceneAssetIdentityFacts,
} from '../../prompts/assets/asset-identity-facts'
import { cleanPromptText } from '../../prompts/prompt-text'
import { cutText, type JsonRecord, readPresent } from '../../record-reading'
import type { WorldAssetKind } from '../../records/world'
import { REUSABLE_ASSET_IMAGE_PROMPT_RULES } from './asset-extraction-rules'

/** An asset as its user describes it. */
export interface AssetDescriptionInput {
  kind: WorldAssetKind
  name: string
  /** The complete setting. */
  description: string
  /** "en" asks for English, anything else for Chinese. */
  locale?: string
}

export interface OrganizedAssetDescription {
  visualDescription: string
  imagePrompt: string
}

const maxDescriptionLength = 12_000
const maxVisualDescriptionLength = 4000
const maxImagePromptLength = 4000

export const ASSET_DESCRIPTION_ORGANIZER_SYSTEM_PROMPT = [
  'You organize one user-authored world asset setting into production fields for an AI video workflow.',
  'The complete setting is authoritative: keep every explicit fact, and never invent an identity, biography event, relationship, era, object, spatial feature, material, color, costume, or body trait.',
  'Return only strict JSON with visualDescription and imagePrompt, without Markdown or explanations.',
  'visualDescription consolidates the reusable visible identity and continuity facts; imagePrompt is one dense, directly usable prompt for a reusable asset.',
  'Neither field may carry rendering medium, visual style, shot composition, camera, action, dialogue, emotion beats, or temporary story state, because the World style and the asset output format are added later.',
  'When the input is sparse, organize what it says without filling any gap by guessing.',
  ...REUSABLE_ASSET_IMAGE_PROMPT_RULES,
].join('\n')

export function buildAssetDescriptionOrganizerPrompt({ kind, name, description, locale }: AssetDescriptionInput): string {
  return [
    `Output language: ${locale === 'en' ? 'English' : 'Chinese'}.`,
    `Asset kind: ${kind}.`,
    `Asset name: ${name.trim()}.`,
    '',
    'User-authored complete setting (preserve as source of truth; do not rewrite it):',
    cutText(description, maxDescriptionLength),
    '',
    'Output JSON:',
    '{',
    '  "visualDescription": "reusable visible identity and continuity facts only",',
    '  "imagePrompt": "one dense reusable asset image prompt grounded only in the complete setting"',
    '}',
  ].join('\n')
}

/** Checks a model's answer and leaves nothing in the image prompt but what the asset is. */
export function normalizeAssetDescriptionOrganization(
  answer: JsonRecord,
  { kind }: Pick<AssetDescriptionInput, 'kind'>,
): OrganizedAssetDescription {
  const readText = (maxLength: number, ...keys: string[]) => {
    const text = readPresent(answer, ...keys)
    return typeof text === 'string' ? cutText(cleanPromptText(text.normalize('NFC')), maxLength) : ''
  }
  const visualDescription = readText(maxVisualDescriptionLength, 'visualDescription', 'visual_description')
  const writtenPrompt = readText(maxImagePromptLength, 'imagePrompt', 'image_prompt')
  if (!visualDescription || !writtenPrompt) throw new Error('Asset description organizer returned incomplete fields.')
  const imagePrompt = keepIdentityFacts(kind, writtenPrompt)
  if (!imagePrompt) throw new Error('Asset description organizer returned an unusable image prompt.')
  return { visualDescription, imagePrompt }
}

export function keepIdentityFacts(kind: WorldAssetKind, prompt: string): string {
  if (kind === 'character') return normalizeCharacterAssetIdentityFacts(prompt)
  return kind === 'scene' ? normalizeSceneAssetIdentityFacts(prompt) : normalizePropAssetIdentityFacts(prompt)
}

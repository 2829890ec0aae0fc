import type { WorldAssetKind } from '../../records/world'
import { readWrittenLanguage } from '../../text-language'

/**
 * Finds what a model's descriptions of reusable assets certainly lack. Each issue goes back to the model, with the whole story, so no
 * list of words decides here: pictures are ordered with what was stated of an asset, its template and its style all the same.
 */

export interface AssetPromptCandidate {
  /** Such as "character" or "character_sheet". */
  kind?: string
  name: string
  summary?: string | null
  visualDescription?: string | null
  imagePrompt?: string | null
}

export interface AssetPromptIssue {
  code: string
  assetName: string
  message: string
}

/** What is asked for, without blanks. */
export const MIN_SCENE_PROMPT_LENGTH = { zh: 120, en: 220, ja: 150 }
/** A place that is told in fewer words may still have all that matters. Below this part of them it can't. */
const SHALLOW_PART = 0.5
/** Shorter texts are alike by chance. */
const MIN_FINGERPRINT_LENGTH = 48

/** Whoever is called by one of the character names differs in more than these. */
export function validateReusableAssetImagePrompts(
  candidates: readonly AssetPromptCandidate[],
  characterNames: readonly string[] = [],
): AssetPromptIssue[] {
  const characters = candidates.filter((candidate) => isKind(candidate, 'character'))
  return [
    ...candidates.flatMap((candidate) => (isKind(candidate, 'scene') ? findShallowScene(candidate) : [])),
    ...findSameIdentities(characters, [...characterNames, ...characters.map(({ name }) => name)]),
  ]
}

/** A line for each issue, for logs and for the model that repairs the prompts. */
export function formatReusableAssetPromptQualityIssues(issues: readonly AssetPromptIssue[]): string {
  return issues.map(({ code, assetName, message }) => `- [${code}] ${assetName}: ${message}`).join('\n')
}

function findShallowScene({ name, imagePrompt }: AssetPromptCandidate): AssetPromptIssue[] {
  const prompt = (imagePrompt ?? '').normalize('NFKC')
  const length = prompt.replace(/\s/gu, '').length
  const minimum = MIN_SCENE_PROMPT_LENGTH[readWrittenLanguage(prompt)]
  if (length >= minimum * SHALLOW_PART) return []
  return [
    {
      code: 'scene_asset_prompt_too_shallow',
      assetName: name,
      message: `Scene asset "${name}" imagePrompt is too shallow (${length}/${minimum} non-space characters); include era/culture, function/scale, fixed topology, architecture/materials, dressing, lighting, palette, and mood.`,
    },
  ]
}

/** Characters whose texts differ in nothing but names would get the same picture. */
function findSameIdentities(characters: readonly AssetPromptCandidate[], names: readonly string[]): AssetPromptIssue[] {
  const ownWords = [...new Set(names.map(normalizeFingerprintText))].filter(Boolean).sort((one, other) => other.length - one.length)
  const firstNames = new Map<string, string>()
  return characters.flatMap(({ name, summary, visualDescription, imagePrompt }) => {
    const profile = normalizeFingerprintText([summary, visualDescription, imagePrompt].filter(Boolean).join(' '))
    const fingerprint = ownWords.reduce((rest, word) => rest.replaceAll(word, ''), profile)
    if (fingerprint.length < MIN_FINGERPRINT_LENGTH) return []
    const firstName = firstNames.get(fingerprint)
    if (firstName === undefined) {
      firstNames.set(fingerprint, name)
      return []
    }
    return {
      code: 'character_asset_duplicate_identity_profile',
      assetName: name,
      message: `Character assets "${firstName}" and "${name}" use the same identity profile. Give each person distinct positive facial, age/build, hair, wardrobe-silhouette, and color facts before image generation. Two looks of one person keep the face, and differ in what makes the look, such as the clothes.`,
    }
  })
}

/** Extracted assets call their kinds "character_sheet", "scene_ref" and "prop_ref". */
function isKind({ kind }: AssetPromptCandidate, assetKind: WorldAssetKind): boolean {
  return kind === assetKind || kind === (assetKind === 'character' ? 'character_sheet' : `${assetKind}_ref`)
}

function normalizeFingerprintText(text: string): string {
  return text
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]/gu, '')
}

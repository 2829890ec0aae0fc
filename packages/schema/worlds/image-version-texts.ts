import type { JsonRecord } from '../record-reading'
import type { SceneRecord, WorldAssetImageVersion } from '../records/world'

type VersionTexts = Pick<WorldAssetImageVersion, 'description' | 'basePrompt'>

/**
 * What an asset says once an earlier image stands for it again: the texts that went with that image. Null, for a text that
 * isn't known, leaves the stored one. An empty text empties it.
 */
export function restoreCharacterTexts(dna: JsonRecord, { description, basePrompt }: VersionTexts): JsonRecord {
  return { ...dna, ...(description !== null && { profile: description, visualDescription: description }), ...readPrompts(basePrompt) }
}

export function restoreSceneOrPropTexts(
  { description: stored, metadata }: Pick<SceneRecord, 'description' | 'metadata'>,
  { description, basePrompt }: VersionTexts,
): Pick<SceneRecord, 'description' | 'metadata'> {
  return {
    description: description === null ? stored : description || null,
    metadata: { ...metadata, ...(description !== null && { visualDescription: description }), ...readPrompts(basePrompt) },
  }
}

function readPrompts(basePrompt: string | null): JsonRecord {
  return basePrompt === null ? {} : { sourcePrompt: basePrompt, imagePrompt: basePrompt }
}

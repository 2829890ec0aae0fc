/*
 * Covers how an extracted asset moves on: the step that its button offers, whether its match with
 * a world entity counts, and which of its texts reach an entity that already exists. The last two
 * go through createTextAssetPreparation, whose result keepStoredTexts then trims.
 */
import { expect, test } from 'vitest'
import { createSampleWindow } from '#schema/canvas/sample-canvas'
import { sampleCharacter, sampleWorld } from '#schema/canvas/world-assets/sample-world'
import { createAutomaticCharacterVoiceProfile } from '#schema/production/voices/voice-choice'
import { type ExtractedAsset, resolveExtractedAssetStep } from './extracted-assets'
import { keepStoredTexts } from './keep-stored-texts'
import { createTextAssetPreparation } from './text-asset'

/**
 * Fields given by a test come last and replace the defaults; the cast allows the rest to be
 * missing.
 */
const asset = (fields: Partial<ExtractedAsset>) =>
  ({
    id: 'a',
    kind: 'character_sheet',
    name: 'ann',
    summary: 'Read',
    visualDescription: 'Read look',
    imagePrompt: 'Read prompt',
    ...fields,
  }) as ExtractedAsset

// The first value is what the asset has recorded, the second what its node says. Two of the second
// are made up for the table: "gone" leaves out the node, and "unsaved" is a complete run with a
// store error.
test.each([
  ['queued', 'generating', 'queued'],
  ['queued', 'idle', 'retry'],
  ['queued', 'gone', 'retry'],
  ['failed', 'failed', 'retry'],
  ['failed', 'queued', 'queued'],
  ['complete', 'complete', 'prepared'],
  ['queued', 'complete', 'prepared'],
  ['failed', 'complete', 'prepared'],
  ['queued', 'unsaved', 'queued'],
] as const)('a %s asset whose node is %s offers "%s"', (preparationStatus, status, step) => {
  const imageGeneration = status === 'unsaved' ? { status: 'complete', assetStoreError: 'The disk is full.' } : { status }
  const windows = status === 'gone' ? [] : [createSampleWindow({ id: 'node', type: 'world-asset', data: { imageGeneration } })]
  expect(resolveExtractedAssetStep(asset({ preparationStatus, worldAssetWindowId: 'node' }), windows)).toBe(step)
})

// The match was read against world a, so preparing the same asset for world b must not carry over
// the entity id.
test('a match in another world is not trusted', () => {
  const matched = asset({ extractionWorldId: 'a', existingWorldMatch: { kind: 'character', entityId: 'ann', name: 'Ann', reason: '' } })
  expect(['a', 'b'].map((worldId) => createTextAssetPreparation(matched, 'story', worldId).entityId)).toEqual(['ann', undefined])
})

test('an entity of the same name gets only what it lacks, and keeps its voice', () => {
  const found = asset({ voiceDirection: { ageGroup: 'young', language: 'en', traits: ['calm'] } })
  const keep = (visualDescription: string) => {
    const dna = { visualDescription }
    // Nobody finds a voice for a character whose texts don't tell a man from a woman.
    const voiceProfile = { ...createAutomaticCharacterVoiceProfile({ name: 'Ann', dna }) }
    const world = sampleWorld({ characters: [sampleCharacter({ dna, voiceProfile })] })
    return keepStoredTexts(createTextAssetPreparation(found, 'story', 'world'), world)
  }
  // The stored look wins and also rules out the new image prompt, while the missing description is
  // filled in.
  expect(keep('A woman with a braid')).toMatchObject({
    entityId: 'ann',
    description: 'Read',
    visualDescription: 'A woman with a braid',
    imagePrompt: undefined,
    voiceDirection: undefined,
  })
  // This look tells no gender, so there is no voice to protect and the direction that was read
  // goes through.
  expect(keep('A yellow oilskin').voiceDirection).toEqual(found.voiceDirection)
})

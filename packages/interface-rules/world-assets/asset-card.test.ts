import { expect, test } from 'vitest'
import {
  assetFormDirty,
  assetFormFromCard,
  buildAssetGroups,
  findDuplicateWorldAsset,
  getAssetGenerationReference,
  getAssetImagePrompt,
} from './index'
import {
  sampleAttachment,
  sampleCard,
  sampleCharacter,
  sampleHash,
  sampleScene,
  sampleWorld,
} from '#schema/canvas/world-assets/sample-world'

const later = '2026-02-01T00:00:00.000Z'
const sheets = [
  sampleAttachment('a'),
  sampleAttachment('b', { createdAt: later }),
  sampleAttachment('c', { parentId: 'other', createdAt: later }),
]

test.each([
  { name: 'its primary sheet', primary: 'a', attachments: sheets, shown: sampleHash('a') },
  { name: 'its newest sheet when the primary one is gone', primary: 'f', attachments: sheets, shown: sampleHash('b') },
  { name: 'no generation reference', primary: 'a', attachments: [sampleAttachment('a', { role: 'generation_reference' })], shown: null },
])('a character shows $name', ({ primary, attachments, shown }) => {
  const card = sampleCard({ characters: [sampleCharacter({ primarySheetBlobHash: sampleHash(primary) })], characterAssets: attachments })
  expect(card.previewBlobHash).toBe(shown)
})

test('a style example is not shown as the image of an asset', () => {
  const sceneAssets = [sampleAttachment('a', { parentId: 'quay', role: 'reference', generationSource: { targetKind: 'style_ref' } })]
  expect(sampleCard({ scenes: [sampleScene()], sceneAssets })).toMatchObject({ previewUrl: null, previewBlobHash: sampleHash('a') })
})

test('a new image brings its asset to the front, and the others keep their order', () => {
  const characters = ['x', 'y', 'ann'].map((id) => sampleCharacter({ id }))
  expect(buildAssetGroups(sampleWorld({ characters, characterAssets: sheets })).character.map(({ id }) => id)).toEqual(['ann', 'x', 'y'])
})

test('the form and the test for taken names go by the stored name, whatever the card shows', () => {
  const name = 'Prop reference of a brass compass, worn at the edges and engraved'
  const props = [sampleScene({ name })]
  const card = sampleCard({ props })
  expect(card.name).not.toBe(name)
  expect(assetFormFromCard(card).name).toBe(name)
  expect(findDuplicateWorldAsset(buildAssetGroups(sampleWorld({ props })), name.toUpperCase())?.id).toBe(card.id)
})

test.each([
  ['Human，girl，round face；Yellow raincoat，red boots', 'Human, girl, round face; Yellow raincoat, red boots'],
  ['人类，女童，圆脸；黄色雨衣', '人类，女童，圆脸；黄色雨衣'],
  ['人間，少女，丸い顔；黄色いレインコート', '人間，少女，丸い顔；黄色いレインコート'],
])('the look that is edited has the marks of its language: %s', (imagePrompt, shown) => {
  const characters = [sampleCharacter({ dna: { imagePrompt } })]
  expect(assetFormFromCard(sampleCard({ characters }))).toMatchObject({ visualDescription: shown, imagePrompt: shown })
})

test('a card shows the long name that its user gave', () => {
  const name = 'The abandoned lighthouse on the northern cliff road'
  expect(sampleCard({ scenes: [sampleScene({ name, description: 'Home of a keeper named Tom Reed' })] }).name).toBe(name)
})

test.each([
  { metadata: { imagePrompt: 'Wet cobbles', sourcePrompt: 'Cranes' }, prompt: 'Wet cobbles' },
  { metadata: { imagePrompt: 'Quay', sourcePrompt: 'Cranes' }, prompt: 'Cranes' },
  { metadata: { imagePrompt: '', sourcePrompt: 'Cranes' }, prompt: '' },
  { metadata: { sourcePrompt: '' }, prompt: '' },
  { metadata: {}, prompt: 'A stone quay at dawn' },
])('$metadata gives the image prompt $prompt', ({ metadata, prompt }) => {
  expect(getAssetImagePrompt(sampleCard({ scenes: [sampleScene({ metadata })] }))).toBe(prompt)
})

test.each([
  { source: 'local_import', reference: 'image-a' },
  { source: 'world_asset_editor', reference: undefined },
])("a scene's image from $source gives the reference $reference", ({ source, reference }) => {
  const sceneAssets = [sampleAttachment('a', { parentId: 'quay', role: 'scene_ref', generationSource: { source } })]
  expect(getAssetGenerationReference(sampleCard({ scenes: [sampleScene()], sceneAssets }))?.id).toBe(reference)
})

test.each([
  { change: { name: 'Ann ' }, dirty: false },
  { change: { finalPromptOverride: undefined }, dirty: false },
  { change: { finalPromptOverride: '' }, dirty: true },
  { change: { voiceProfile: { id: 'other' } }, dirty: true },
])('$change is unsaved: $dirty', ({ change, dirty }) => {
  const form = assetFormFromCard(sampleCard())
  expect(assetFormDirty({ ...form, ...change }, form)).toBe(dirty)
})

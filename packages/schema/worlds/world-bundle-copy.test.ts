import { expect, test } from 'vitest'
import type { WorldBundle } from '../records/world'
import { createUniqueCopyName, createUniqueNumberedEntityName } from '../copy-names'
import { settleWorldBundle } from './settle-world-bundle'
import { duplicateWorldBundleWithMap, mergeWorldBundles } from './world-bundle-copy'

const TIME = '2024-05-01T08:00:00.000Z'
const times = { revision: 1, status: 'draft', createdAt: TIME, updatedAt: TIME }

function harbour(names: { character?: string; scene?: string } = {}): WorldBundle {
  const attachment = { role: 'reference', label: null, blobHash: 'sha256:1', previewUrl: null, generationSource: {}, ...times }
  return {
    world: { id: 'world_1', workspaceId: 'w', ownerId: null, name: 'Harbour', lore: {}, style: {}, ...times },
    characters: [
      {
        id: 'character_1',
        worldId: 'world_1',
        name: names.character ?? 'Mei',
        gender: 'female',
        dna: {},
        primarySheetBlobHash: null,
        voiceProfile: { id: 'shared_1', source: 'uploaded' },
        ...times,
      },
    ],
    characterAssets: [{ ...attachment, id: 'asset_1', parentId: 'character_1' }],
    scenes: [{ id: 'scene_1', worldId: 'world_1', name: names.scene ?? 'Pier', description: null, metadata: {}, ...times }],
    sceneAssets: [{ ...attachment, id: 'asset_2', parentId: 'scene_1' }],
    props: [],
    propAssets: [],
    sharedAssets: [{ ...attachment, id: 'shared_1', worldId: 'world_1', kind: 'voice_profile', styleProfileId: null }],
    assetImageVersions: [
      {
        id: 'version_1',
        worldId: 'world_1',
        entityKind: 'scene',
        entityId: 'scene_1',
        blobHash: 'sha256:1',
        previewUrl: null,
        source: 'uploaded',
        description: null,
        basePrompt: null,
        generationPrompt: null,
        generationSource: {},
        isCurrent: true,
        createdAt: TIME,
      },
    ],
  }
}

test('gives every record of a copy a new id, and lets its references follow', () => {
  const original = harbour()
  const { bundle: copy, replacements } = duplicateWorldBundleWithMap(original)
  const oldIds = ['world_1', 'shared_1', 'character_1', 'scene_1', 'asset_1', 'asset_2', 'version_1']
  expect([...replacements.keys()]).toEqual(oldIds)
  const text = JSON.stringify(copy)
  expect(oldIds.filter((id) => text.includes(`"${id}"`))).toEqual([])
  expect(copy.characterAssets[0]?.parentId).toBe(copy.characters[0]?.id)
  expect(copy.characters[0]?.voiceProfile.id).toBe(copy.sharedAssets[0]?.id)
  expect(copy.assetImageVersions?.[0]).toMatchObject({ entityId: copy.scenes[0]?.id, worldId: copy.world.id, createdAt: TIME })
  expect(original).toEqual(harbour())
})

test('merges by id, the arriving records first, and keeps names unique', () => {
  const existing = harbour()
  const incoming = harbour({ character: 'Mei Lin' })
  incoming.world.revision = 7
  const [scene] = incoming.scenes
  if (scene) incoming.scenes = [{ ...scene, id: 'scene_2', name: 'pier' }]
  incoming.sceneAssets = []
  const merged = settleWorldBundle(mergeWorldBundles(existing, incoming), existing)
  expect(merged.world.revision).toBe(8)
  expect(merged.characters.map(({ name }) => name)).toEqual(['Mei Lin'])
  expect(merged.scenes.map(({ id, name }) => [id, name])).toEqual([
    ['scene_1', 'Pier'],
    ['scene_2', 'pier-1'],
  ])
})

const items = ['Harbour', 'harbour copy', 'Harbour copy 2', 'Pier'].map((name, index) => ({ id: String(index), name }))
const names = [
  { name: 'marks a copy of a free name', actual: createUniqueCopyName('Pier', items), expected: 'Pier copy' },
  { name: 'numbers further copies', actual: createUniqueCopyName(' Harbour ', items), expected: 'Harbour copy 3' },
  { name: 'keeps a free name', actual: createUniqueNumberedEntityName('Lamp', items), expected: 'Lamp' },
  { name: "keeps an item's own name", actual: createUniqueNumberedEntityName('Pier', items, '3'), expected: 'Pier' },
  { name: 'numbers a taken name', actual: createUniqueNumberedEntityName('pier', items), expected: 'pier-1' },
]
for (const { name, actual, expected } of names) test(name, () => expect(actual).toBe(expected))

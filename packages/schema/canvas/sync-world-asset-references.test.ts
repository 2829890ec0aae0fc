import { expect, test } from 'vitest'
import type { JsonRecord } from '../record-reading'
import { createSampleConnection, createSampleDocument, createSampleWindow } from './sample-canvas'
import { syncConsumerDataWithConnectedAssets, syncWorldAssetReferences } from './sync-world-asset-references'

const asset = (entityType: string, entityId: string, fields: JsonRecord = {}) => ({
  entityType,
  entityId,
  entityRevision: 2,
  worldId: 'w',
  ...fields,
})
const mara = asset('character', 'mara')
const byHand = { referencePolicy: { characterRefs: [{ id: 'x' }], propRefs: [], styleProfileId: 'ink', motionBoardBlobHash: 'board' } }
const owned = { ...byHand, referencePolicySource: 'connected-world-assets' }
const metadata = { styleProfileId: 'ink', motionBoardBlobHash: 'board' }
const mentions = (...ids: string[]) => ({
  promptMentionReferencePolicy: { characterRefs: ids.map((id) => ({ id })), propRefs: [], styleProfileId: 'oil' },
})

const cases: { name: string; data: JsonRecord; assets: JsonRecord[]; expected: JsonRecord | 'same' }[] = [
  { name: 'leaves alone what was set by hand', data: byHand, assets: [], expected: 'same' },
  {
    name: 'takes over with the first connection, and keeps the style and the guide board',
    data: byHand,
    assets: [mara, asset('scene', 'street'), asset('scene', 'roof')],
    expected: {
      worldId: 'w',
      referencePolicy: { characterRefs: [{ id: 'mara', revision: 2 }], propRefs: [], sceneRef: { id: 'street', revision: 2 }, ...metadata },
      referencePolicySource: 'connected-world-assets',
    },
  },
  {
    name: 'keeps only what is mentioned once nothing is connected',
    data: { ...owned, ...mentions('chen') },
    assets: [],
    expected: { referencePolicy: { characterRefs: [{ id: 'chen' }], propRefs: [], ...metadata } },
  },
  {
    name: 'gives what is mentioned the revision of the connected node, and ignores other worlds',
    data: { worldId: 'w', ...mentions('mara') },
    assets: [asset('character', 'stranger', { worldId: 'elsewhere' }), mara],
    expected: { worldId: 'w', referencePolicy: { characterRefs: [{ id: 'mara', revision: 2 }], propRefs: [] } },
  },
]
for (const { name, data, assets, expected } of cases) {
  test(name, () => {
    const synced = syncConsumerDataWithConnectedAssets(data, assets)
    if (expected === 'same') expect(synced).toBe(data)
    else {
      for (const [key, value] of Object.entries(expected)) expect(synced[key]).toEqual(value)
      expect(syncConsumerDataWithConnectedAssets(synced, assets)).toBe(synced)
    }
  })
}

test('follows the connections of a document, and returns it unchanged when they say nothing new', () => {
  const windows = [
    createSampleWindow({ id: 'mara', type: 'world-asset', data: mara }),
    createSampleWindow({ id: 'empty', type: 'world-asset' }),
    createSampleWindow({
      id: 'video',
      type: 'video-generation',
      data: { status: 'complete', sourceScriptWindowId: 'script' },
    }),
  ]
  const connections = [createSampleConnection('empty', 'video'), createSampleConnection('mara', 'video')]
  const synced = syncWorldAssetReferences(createSampleDocument(windows, { connections }))
  expect(synced.windows[2]!.data).toMatchObject({ referencePolicy: { characterRefs: [{ id: 'mara' }] } })
  expect(syncWorldAssetReferences(synced)).toBe(synced)
})

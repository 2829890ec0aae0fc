import { expect, test } from 'vitest'
import type { ImageGenerationData } from '#schema/canvas/node-data'
import { createSampleWindow } from '#schema/canvas/sample-canvas'
import { sampleCharacter, sampleWorld } from '#schema/canvas/world-assets/sample-world'
import { createSampleAsset } from '#schema/scripts/assets/sample-assets'
import { getWorldAssetIdentity } from '../canvas/world-asset-names'
import { listDueAssetImages } from './due-asset-images'

test('a picture that was ordered elsewhere since, and may be paid for, is not ordered again for the script', () => {
  const bundle = sampleWorld({ characters: [sampleCharacter({ id: 'mara', name: 'Mara', primarySheetBlobHash: null })] })
  const asset = createSampleAsset({ id: 'asset', kind: 'character', name: 'Mara' })
  const refused = { status: 'failed', scriptAssetBinding: { scriptWindowId: 'script', assetId: 'asset' } }
  const windows = [createSampleWindow({ id: 'node', type: 'image-generation', data: refused })]
  const identity = getWorldAssetIdentity({ worldId: bundle.world.id, entityType: 'character', entityId: 'mara' })!
  const countDue = (elsewhere: ImageGenerationData) =>
    listDueAssetImages([asset], { scriptWindowId: 'script', windows, bundle, generations: new Map([[identity, elsewhere]]) }).length
  const taken = { status: 'failed', generationProvider: 'kie', generationTaskId: 'task', generationProviderStatus: 'running' } as const
  expect([countDue({ status: 'failed' }), countDue(taken)]).toEqual([1, 0])
})

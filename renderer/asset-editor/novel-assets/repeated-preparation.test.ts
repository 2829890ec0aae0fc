import { expect, onTestFinished, test, vi } from 'vitest'
import { createSampleWindow } from '#schema/canvas/sample-canvas'
import { readExtractedAssets } from '#schema/workflows/materialization/extracted-assets'
import { sampleCharacter, sampleWorld } from '#schema/workflows/world-assets/sample-world'
import { createTestEditor } from '../../workbench/editor/test-editor'
import { novelAssetActions } from './novel-asset-actions'

test('an entity whose image is on its way is not paid for again, as after a second extraction', async () => {
  const world = sampleWorld({ characters: [sampleCharacter()] })
  const materializeGeneratedWorldAsset = async () => ({ world, kind: 'character', entityId: 'ann' })
  vi.stubGlobal('tovan', { localStore: { getWorld: async () => world, materializeGeneratedWorldAsset } })
  onTestFinished(() => void vi.unstubAllGlobals())
  const extractedAssets = ['first', 'second'].map((id) => ({ id, kind: 'character_sheet', name: 'Ann', summary: 'A ferry pilot' }))
  const story = createSampleWindow({ id: 'story', type: 'text-editor', data: { extractedAssets } })
  const editor = createTestEditor({ windows: [story] }, { activeWorld: world })
  await novelAssetActions(editor).prepareAssets('story', ['first', 'second'])

  const [text, ...nodes] = editor.documentRef.current.windows
  expect(nodes).toMatchObject([{ data: { entityId: 'ann', imageGeneration: { status: 'queued' } } }])
  const waiting = { preparationStatus: 'queued', worldAssetWindowId: nodes[0]?.id }
  expect(readExtractedAssets(text)).toMatchObject([waiting, waiting])
})

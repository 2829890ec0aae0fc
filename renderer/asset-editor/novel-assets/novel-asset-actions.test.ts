/*
 * Checks that work which has been paid for is used again and not ordered twice. One test retries
 * an asset whose image exists but could not be saved or fetched; the other leaves a project during
 * an extraction and opens it again. Both run the real actions on test editors and read the outcome
 * from the document.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { getImageGenerationTaskData } from '#schema/canvas/generation-state/index'
import { createSampleWindow } from '#schema/canvas/sample-canvas'
import { readExtractedAssets } from '#interface-rules/materialization/extracted-assets'
import { sampleWorld } from '#schema/canvas/world-assets/sample-world'
import { generationQueueFeature } from '../../generation-queue/feature'
import { createTestEditor } from '../../workbench/editor/test-editor'
import { novelAssetActions } from './novel-asset-actions'

test.each([
  ['saved', { imageBlobHash: `sha256:${'a'.repeat(64)}`, assetStoreError: 'The disk is full.', worldAssetBinding: {} }],
  ['fetched', { generationMode: 'cloud', generationTaskId: 'task', generationRetryable: true }],
])('a paid image that could not be %s is not bought again by a retry', async (_, failure) => {
  const activeWorld = sampleWorld()
  const asset = {
    id: 'lin',
    kind: 'character_sheet',
    worldId: activeWorld.world.id,
    worldAssetWindowId: 'asset',
    preparationStatus: 'failed',
  }
  const imageGeneration = { status: 'failed', prompt: 'Lin', generationRunId: 'paid', ...failure }
  const windows = [
    createSampleWindow({ id: 'story', type: 'text-editor', data: { extractedAssets: [asset] } }),
    createSampleWindow({ id: 'asset', type: 'world-asset', data: { imageGeneration } }),
  ]
  // prepareAssets returns at once without an active world, and the asset's worldId must match it
  // for a retry to reach the queue.
  const editor = createTestEditor({ windows }, { activeWorld }, [generationQueueFeature])

  await novelAssetActions(editor).prepareAssets('story', ['lin'])

  const [story, node] = editor.documentRef.current.windows
  // The run id is still 'paid', so the same run was queued again and no new one took its place.
  expect(getImageGenerationTaskData(node)).toMatchObject({ status: 'queued', generationRunId: 'paid' })
  expect(readExtractedAssets(story)).toMatchObject([{ preparationStatus: 'queued' }])
})

test('assets that were found after the user had left the project are not bought again', async () => {
  const found = { candidates: [{ id: 'lin', kind: 'character_sheet', name: 'Lin' }], extractedAt: 'now' }
  const extractNovelAssets = vi.fn<() => Promise<unknown>>(async () => found)
  vi.stubGlobal('tovan', { capabilities: { extractNovelAssets } })
  onTestFinished(() => void vi.unstubAllGlobals())
  const windows = [createSampleWindow({ id: 'story', type: 'text-editor', data: { text: 'Lin waits.' } })]
  // Two editors with the same text build the same request, and so share one pending answer.
  const [left, opened] = [createTestEditor({ windows }), createTestEditor({ windows })]
  const extraction = novelAssetActions(left).extractAssets('story')
  // The request went out synchronously in the call above, so the editor closes while the answer is
  // pending.
  left.isClosed = true
  await extraction
  await novelAssetActions(opened).extractAssets('story')
  expect(readExtractedAssets(opened.documentRef.current.windows[0])).toMatchObject([{ name: 'Lin' }])
  expect(extractNovelAssets).toHaveBeenCalledOnce()

  // The answer was dropped from the map once it was on a node, so asking again is a new request.
  await novelAssetActions(opened).extractAssets('story')
  expect(extractNovelAssets).toHaveBeenCalledTimes(2)
})

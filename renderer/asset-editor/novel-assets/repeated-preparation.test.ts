/*
 * Runs the preparation action against a test editor with the generation queue and a stubbed
 * bridge, and checks the canvas nodes that come out. Two candidates for the same character have to
 * share one image node. Putting the bare candidates back then plays a second extraction, after
 * which a failed run that can still be fetched has to be resumed under its old ids.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { createSampleWindow } from '#schema/canvas/sample-canvas'
import { toRecord } from '#schema/record-reading'
import { readExtractedAssets } from '#interface-rules/materialization/extracted-assets'
import { sampleCharacter, sampleWorld } from '#schema/canvas/world-assets/sample-world'
import { generationQueueFeature } from '../../generation-queue/feature'
import { createTestEditor } from '../../workbench/editor/test-editor'
import { novelAssetActions } from './novel-asset-actions'

test('an entity whose image is on its way, or has only to be fetched, is not paid for again after a second extraction', async () => {
  const world = sampleWorld({ characters: [sampleCharacter()] })
  // Whatever candidate is materialized, the answer is the same entity `ann`, which makes both
  // candidates lead to one character.
  const materializeGeneratedWorldAsset = async () => ({ world, kind: 'character', entityId: 'ann' })
  vi.stubGlobal('tovan', { localStore: { getWorld: async () => world, materializeGeneratedWorldAsset } })
  onTestFinished(() => void vi.unstubAllGlobals())
  // The ids differ and the rest is equal, so sharing a node can't come from matching candidate
  // ids.
  const extractedAssets = ['first', 'second'].map((id) => ({ id, kind: 'character_sheet', name: 'Ann', summary: 'A ferry pilot' }))
  const story = createSampleWindow({ id: 'story', type: 'text-editor', data: { extractedAssets } })
  const editor = createTestEditor({ windows: [story] }, { activeWorld: world }, [generationQueueFeature])
  await novelAssetActions(editor).prepareAssets('story', ['first', 'second'])

  const [text, ...nodes] = editor.documentRef.current.windows
  // `toMatchObject` on an array also checks its length, so a second image node would fail here.
  expect(nodes).toMatchObject([{ data: { entityId: 'ann', imageGeneration: { status: 'queued' } } }])
  const waiting = { preparationStatus: 'queued', worldAssetWindowId: nodes[0]?.id }
  expect(readExtractedAssets(text)).toMatchObject([waiting, waiting])

  // A failed run that still has its task id and is marked retryable: the image may exist already
  // and has only to be fetched.
  const lost = { status: 'failed', generationRunId: 'paid', generationMode: 'cloud', generationTaskId: 'task', generationRetryable: true }
  editor.updateWindowDataWithoutHistory(String(nodes[0]?.id), { imageGeneration: { ...toRecord(nodes[0]?.data.imageGeneration), ...lost } })
  // Overwrites the candidates with the bare ones, which drops their `preparationStatus` and
  // `worldAssetWindowId`. The link to the node has to be found again without them.
  editor.updateWindowDataWithoutHistory('story', { extractedAssets })
  await novelAssetActions(editor).prepareAssets('story', ['first'])
  // Queued again with the same run id and task id, on the same single node. A new run would show
  // in the ids, a new node in the length.
  const fetched = { status: 'queued', generationRunId: 'paid', generationTaskId: 'task' }
  expect(editor.documentRef.current.windows.slice(1)).toMatchObject([{ data: { imageGeneration: fetched } }])
})

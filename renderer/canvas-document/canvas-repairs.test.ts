/*
 * Tests the two repairs of windows and the search for generations that the store has yet to hear
 * of. Each window repair gets one window that it must change and a list of near misses that must
 * come back as the very same array, hence toBe instead of toEqual. The search runs again and again
 * over the same three nodes, with other stored records each time.
 */
import { expect, test } from 'vitest'
import { createSampleWindow } from '#schema/canvas/sample-canvas'
import type { JsonRecord } from '#schema/record-reading'
import type { DraftAsset } from '#schema/records/draft-asset'
import type { WorldAssetGenerationState, WorldBundle } from '#schema/records/world'
import { collectNewGenerationStates, finishLegacyScripts, recoverDraftImages } from './canvas-repairs'

/**
 * sourceNodeId and the taskId inside generationSource tie this draft to the node below. The null
 * size and world must leave no field behind in the repaired node.
 */
const draft = {
  id: 'draft',
  sourceNodeId: 'picture',
  blobHash: 'sha256:1',
  mimeType: 'image/png',
  sizeBytes: null,
  worldId: null,
  createdAt: '2024-05-01T12:00:00.000Z',
  generationSource: { taskId: 'task' },
} as unknown as DraftAsset

test('an image whose result came while the canvas was closed is complete, in its own shape around the same centre', () => {
  const waiting = { status: 'generating', generationTaskId: 'task', generationAspectRatioId: '1:1', aspectRatioId: 'auto', imageWidth: 9 }
  const picture = createSampleWindow({ id: 'picture', type: 'image-generation', width: 569, height: 320, data: waiting })
  // Each misses one condition: another node id, a newer task than the draft's, an image that is
  // already there.
  const others = [
    { ...picture, id: 'other' },
    { ...picture, data: { ...waiting, generationTaskId: 'newer' } },
    { ...picture, data: { ...waiting, imageBlobHash: 'sha256:2' } },
  ]
  expect(recoverDraftImages(others, [draft])).toBe(others)

  const [complete] = recoverDraftImages([picture], [draft])
  // The centre stays at 284.5, 160: 71 + 427 / 2 and -53.5 + 427 / 2. The area stays about the
  // same, too, as 569 × 320 is close to 427 × 427.
  expect(complete).toMatchObject({ x: 71, y: -53.5, width: 427, height: 427 })
  // toEqual takes a field that is undefined for an absent one, so the task id and the old
  // imageWidth of 9 must be one or the other.
  expect(complete?.data).toEqual({
    status: 'complete',
    completedAt: draft.createdAt,
    generationStage: 'complete',
    generationAspectRatioId: '1:1',
    aspectRatioId: 'auto',
    renderedAspectRatioId: '1:1',
    imageBlobHash: 'sha256:1',
    imageUrl: 'tovan://blob/sha256:1',
    imageMimeType: 'image/png',
    draftAssetId: 'draft',
  })
})

test('a script that nobody writes any more is finished', () => {
  const script = (data: JsonRecord) => createSampleWindow({ id: 'script', type: 'script', data: { status: 'queued', script: {}, ...data } })
  // A run id of blanks counts as none, and the leftover taskId goes away while the prompt stays.
  expect(finishLegacyScripts([script({ generationRunId: ' ', taskId: 'x', prompt: 'Rain' })])[0]?.data).toEqual({
    status: 'succeeded',
    script: {},
    prompt: 'Rain',
  })
  // A run that may still write, a node without a script and a status that is not active are left
  // alone.
  const others = [script({ generationRunId: 'run' }), script({ script: null }), script({ status: 'failed' })]
  expect(finishLegacyScripts(others)).toBe(others)
})

test('the store hears of the newest generation of an asset that it doesn’t know yet', () => {
  const world = { world: { id: 'world' } } as WorldBundle
  const generation = (run: string, startedAt: string) => ({ status: 'generating', prompt: '', generationRunId: run, startedAt })
  const node = (id: string, imageGeneration: JsonRecord, data: JsonRecord = {}) =>
    createSampleWindow({
      id,
      type: 'world-asset',
      data: { worldId: 'world', entityType: 'scene', entityId: 'quay', imageGeneration, ...data },
    })
  // Two nodes show the same asset, and the later start wins. The third would be newer still, but
  // belongs to another world.
  const windows = [
    node('older', generation('a', '10:00')),
    node('newest', generation('b', '12:00')),
    node('foreign', generation('c', '13:00'), { worldId: 'other' }),
  ]
  const collect = (...stored: WorldAssetGenerationState[]) =>
    collectNewGenerationStates({ projectId: 'project', windows, world, stored, resolveCanonical: () => null })
  const record = (run: string, startedAt: string): WorldAssetGenerationState => ({
    worldId: 'world',
    entityType: 'scene',
    entityId: 'quay',
    sourceProjectId: 'project',
    sourceWindowId: 'newest',
    state: generation(run, startedAt),
    updatedAt: '',
  })
  const { updatedAt: _updatedAt, ...news } = record('b', '12:00')
  expect(collect()).toEqual([news])
  expect(collect(record('a', '10:00'))).toEqual([news])
  expect(collect(record('b', '12:00'))).toEqual([])
  // A different poll count alone is no news.
  const polled = { ...record('b', '12:00'), state: { ...news.state, generationPollAttempt: -1 } }
  expect(collect(polled)).toEqual([])
  // The stage is compared, so the same run in another stage is told again.
  expect(collect({ ...polled, state: { ...polled.state, generationStage: 'submitting' } })).toEqual([news])
  // The store already holds a later start than any node of this world.
  expect(collect(record('d', '14:00'))).toEqual([])
})

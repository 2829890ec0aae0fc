/*
 * Checks how a generation state is matched with the image a world shows, and how it is stored and
 * read back. The cases build on one running generation that still carries the image of the run
 * before it.
 */
import { expect, test } from 'vitest'
import {
  type CanonicalAttachment,
  createWorldAssetGenerationStateInput,
  type ImageGenerationState,
  parseWorldAssetGenerationState,
  reconcileWorldAssetGenerationWithCanonical,
} from './world-asset-generation'

/**
 * Two hashes that differ only in their repeated digit, one for the image before the run and one
 * for its result.
 */
const [earlier, latest] = ['a', 'b'].map((digit) => `sha256:${digit.repeat(64)}`)
const state = (fields: Partial<ImageGenerationState>): ImageGenerationState => ({ status: 'generating', prompt: 'a quay', ...fields })
const running = state({
  generationRunId: 'run',
  generationTaskId: 'task',
  generationPollAttempt: 3,
  imageBlobHash: earlier,
  imageUrl: 'old',
})

/**
 * The first two cases share a hash with the world and still must not match, since a running or
 * failed state holds the earlier image. In the third the run id would match, but there is no image
 * to take over.
 */
const unchanged: { name: string; state: ImageGenerationState; canonical: CanonicalAttachment }[] = [
  { name: 'while the world still shows the image before it', state: running, canonical: { previewBlobHash: earlier } },
  {
    name: 'after a failure with the image before it',
    state: state({ ...running, status: 'failed' }),
    canonical: { previewBlobHash: earlier, generationSource: { generationRunId: 'before' } },
  },
  { name: 'without an image in the world', state: running, canonical: { generationSource: { generationRunId: 'run' } } },
  { name: 'once it is settled', state: state({ status: 'complete', imageBlobHash: latest }), canonical: { previewBlobHash: latest } },
]
for (const { name, state: given, canonical } of unchanged) {
  // Compares by identity, because callers are promised the same object when nothing changes.
  test(`a generation stays as it is ${name}`, () => expect(reconcileWorldAssetGenerationWithCanonical(given, canonical)).toBe(given))
}

test('a generation is complete once the world shows its result', () => {
  // The spaces around the id show that it is trimmed before it is compared with the stored one.
  const canonical = { previewBlobHash: latest, generationSource: { generationRunId: ' run ' } }
  const settled = reconcileWorldAssetGenerationWithCanonical(state({ ...running, generationError: 'Lost' }), canonical)
  // The error, the task id and the poll attempt are absent here, so the test fails if one of them
  // survives. The address stays 'old' because a hash was given.
  expect(settled).toEqual({
    ...{ status: 'complete', prompt: 'a quay', generationRunId: 'run', generationStage: 'complete' },
    ...{ imageBlobHash: latest, imageUrl: 'old', completedAt: expect.any(String) },
  })
  // Here the task id makes the match. Without a hash the address is replaced and the earlier hash
  // stays.
  const byAddress = reconcileWorldAssetGenerationWithCanonical(running, { previewUrl: 'new', generationSource: { taskId: 'task' } })
  expect(byAddress).toMatchObject({ status: 'complete', imageUrl: 'new', imageBlobHash: earlier })
})

test('a state survives being stored, and others are no states', () => {
  const node = { projectId: 'p', windowId: 'w', imageGeneration: running }
  const input = createWorldAssetGenerationStateInput({ ...node, asset: { worldId: 'world', entityType: 'scene', entityId: 'quay' } })
  const record = { sourceProjectId: null, sourceWindowId: null, updatedAt: '', worldId: 'w', entityType: 'scene', entityId: 'q' } as const
  // A null input would turn into an empty state, which reads as null and fails the comparison.
  expect(parseWorldAssetGenerationState({ ...record, state: input?.state ?? {} })).toEqual(running)
  // The first has an unknown status, the second lacks a prompt.
  for (const stored of [{ status: 'done', prompt: '' }, { status: 'idle' }]) {
    expect(parseWorldAssetGenerationState({ ...record, state: stored })).toBeNull()
  }
  // A style is not among the asset kinds whose state is stored.
  expect(createWorldAssetGenerationStateInput({ ...node, asset: { worldId: 'world', entityType: 'style', entityId: 'ink' } })).toBeNull()
})

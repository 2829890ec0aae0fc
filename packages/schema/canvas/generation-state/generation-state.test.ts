import { describe, expect, test, vi } from 'vitest'
import type { JsonRecord } from '../../record-reading'
import { compareGenerationStateOrder } from '../../records/generation-state-order'
import {
  canceledVideoGenerationPatch,
  canDesktopUiCancelVideoBeforeSubmission,
  claimCloudReconnectRecovery,
  createAssetMaterializationRetryPatch,
  createNewVideoRunPatch,
  createResumeRunPatch,
  getCloudTaskRecoveryPhase,
  hasPendingAssetMaterialization,
  isAssetMaterializationRetry,
  isQueuedProviderTaskRecovery,
  retryAssetMaterialization,
  stoppedImageGenerationPatch,
} from '.'

const [EARLIER, NOW] = ['2026-01-01T10:00:00.000Z', '2026-01-01T10:05:00.000Z']
const patched = (state: JsonRecord, patch: JsonRecord): JsonRecord => JSON.parse(JSON.stringify({ ...state, ...patch }))

const lostConnection = {
  status: 'failed',
  queuedAt: EARLIER,
  generationRunId: 'run',
  generationMode: 'cloud',
  generationTaskId: 'task',
  generationErrorCode: 'CLOUD_NETWORK_ERROR',
  generationCancellationMode: 'cancel_refund',
  generationRefundableCredits: 12,
  generationCloudModelId: 'video-model-1',
  generationExpectedCredits: 12,
}

describe('a cloud task', () => {
  const task = { status: 'failed', generationMode: 'cloud', generationTaskId: 'task' }
  test.each<{ data: JsonRecord; phase: string | undefined }>([
    { data: { ...task, generationErrorCode: 'cloud_asset_store_failed' }, phase: 'available' },
    { data: { ...task, generationRetryable: true, generationProviderStatus: ' CANCELED ' }, phase: undefined },
    { data: { ...task, generationRetryable: true, generationTaskId: ' ' }, phase: undefined },
    { data: { ...task, generationRetryable: true, generationErrorCode: 'CLOUD_ASSET_RECOVERY_EXHAUSTED' }, phase: undefined },
    { data: { ...task, status: 'generating', generationStage: 'waiting_for_service' }, phase: 'confirming' },
    { data: { ...task, status: 'generating', generationProviderStatus: 'asset_backup_pending' }, phase: 'delivering' },
    { data: { ...task, status: 'complete', generationProviderStatus: 'succeeded' }, phase: undefined },
  ])('$data can be recovered: $phase', ({ data, phase }) => expect(getCloudTaskRecoveryPhase(data)).toBe(phase))
})

test('a new run keeps neither the task, the refund nor the price of the last', () => {
  const frozen = { generationMode: 'local_byok', generationModel: 'own' } as const
  expect(patched(lostConnection, createNewVideoRunPatch('next', NOW, frozen))).toEqual({
    status: 'queued',
    queuedAt: NOW,
    generationRunId: 'next',
    generationOwner: 'desktop_ui',
    ...frozen,
  })
})

test('a resumed run is the same run, and no longer free to cancel', () => {
  const resumed = patched(lostConnection, createResumeRunPatch('node', lostConnection, NOW))
  expect(resumed).toMatchObject({ queuedAt: EARLIER, generationRunId: 'run', generationTaskId: 'task' })
  expect(isQueuedProviderTaskRecovery(resumed)).toBe(true)
  expect(canDesktopUiCancelVideoBeforeSubmission(resumed)).toBe(false)
})

test.each<{ state: JsonRecord; isFree: boolean }>([
  { state: { generationProviderStatus: 'recovering', generationMode: 'local_byok' }, isFree: true },
  { state: { generationProviderStatus: 'recovering', generationMode: 'cloud', generationRunId: 'run' }, isFree: false },
  { state: { generationSource: { source: 'mcp_image_generation' } }, isFree: false },
  { state: { generationSource: { mcpTaskId: 'task' }, generationOwner: 'desktop_ui' }, isFree: true },
  { state: { status: 'generating' }, isFree: false },
])('cancelling $state is free: $isFree', ({ state, isFree }) => {
  expect(canDesktopUiCancelVideoBeforeSubmission({ status: 'queued', ...state })).toBe(isFree)
})

test.each([{}, { imageBlobHash: 'earlier' }])('late progress never overtakes the stop of an image with %o', (result) => {
  const progress = { status: 'generating', generationRunId: 'run', startedAt: EARLIER, generationPollAttempt: 9, ...result }
  expect(compareGenerationStateOrder(progress, patched(progress, stoppedImageGenerationPatch(progress, NOW)))).toBeLessThan(0)
})

test('cancelling keeps the base video of an enhancement, and drops a planned one', () => {
  const cancel = (phase: string) => canceledVideoGenerationPatch({ videoBlobHash: 'base', superResolution: { phase } }, 'run')
  expect(cancel('enhancing')).toMatchObject({ status: 'complete', generationRunId: 'canceled-run', superResolution: { phase: 'failed' } })
  expect(cancel('generating_base').superResolution).toBeUndefined()
})

test('a run is resumed once for each reconnection, but not for a failed disk', () => {
  const claims = new Map<string, number>()
  expect([0, 1, 1, 2].map((epoch) => claimCloudReconnectRecovery(lostConnection, 'key', epoch, claims))).toEqual([false, true, false, true])
  expect(claimCloudReconnectRecovery({ ...lostConnection, generationErrorCode: 'CLOUD_ASSET_STORE_FAILED' }, 'key', 3, claims)).toBe(false)
})

test('an image stays pending while its save is tried again', () => {
  const unsaved = { status: 'complete', imageBlobHash: 'image', assetStoreError: 'locked', worldAssetBinding: {} }
  const retry = patched(unsaved, createAssetMaterializationRetryPatch(unsaved, NOW))
  expect([unsaved, retry].map(hasPendingAssetMaterialization)).toEqual([true, true])
  expect([unsaved, retry].map(isAssetMaterializationRetry)).toEqual([false, true])
})

test('a save is tried three times and fails with the last error', async () => {
  let attempts = 0
  const wait = vi.fn(async (_attempt: number) => {})
  await expect(retryAssetMaterialization(() => Promise.reject(new Error(`attempt ${++attempts}`)), { wait })).rejects.toThrow('attempt 3')
  expect(wait.mock.calls).toEqual([[1], [2]])
})

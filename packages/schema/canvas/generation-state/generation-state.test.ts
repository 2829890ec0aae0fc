import { expect, test, vi } from 'vitest'
import type { JsonRecord } from '../../record-reading'
import { compareGenerationStateOrder } from '../../records/generation-state-order'
import {
  canceledVideoGenerationPatch,
  canDesktopUiCancelBeforeSubmission,
  claimReconnectRecovery,
  createAssetMaterializationRetryPatch,
  createNewVideoRunPatch,
  createResumeRunPatch,
  getTaskRecoveryPhase,
  hasPendingAssetMaterialization,
  isAssetMaterializationRetry,
  isQueuedProviderTaskRecovery,
  readTaskStanding,
  retryAssetMaterialization,
  stoppedImageGenerationPatch,
  TASK_GONE,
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

const cloudTask = { status: 'failed', generationMode: 'cloud', generationTaskId: 'task' }
const ownTask = { ...cloudTask, generationMode: 'local_byok', generationProvider: 'kie' }
const receipt = { ...ownTask, generationTaskId: 'media-video-1' }
test.each<{ name: string; state: JsonRecord; standing: string }>([
  {
    name: 'the cloud did not answer in an hour',
    state: { ...cloudTask, generationErrorCode: 'GENERATION_TASK_TIMEOUT' },
    standing: 'taken',
  },
  {
    name: 'the result arrived damaged',
    state: { ...cloudTask, generationProviderStatus: 'succeeded', generationErrorCode: 'CLOUD_ASSET_INTEGRITY_MISMATCH' },
    standing: 'taken',
  },
  { name: 'the disk was full', state: { ...cloudTask, generationErrorCode: 'cloud_asset_store_failed' }, standing: 'taken' },
  { name: 'the cloud cancelled it', state: { ...cloudTask, generationProviderStatus: ' CANCELED ' }, standing: 'settled' },
  {
    name: 'the cloud lost the result',
    state: { ...cloudTask, generationErrorCode: 'CLOUD_ASSET_RECOVERY_EXHAUSTED' },
    standing: 'settled',
  },
  {
    name: 'the submission went unanswered',
    state: { ...cloudTask, generationProviderStatus: 'pending', generationErrorCode: 'CLOUD_REQUEST_TIMEOUT' },
    standing: 'taken',
  },
  {
    name: 'the submission was refused',
    state: { ...cloudTask, generationProviderStatus: 'pending', generationErrorCode: 'INSUFFICIENT_CREDITS' },
    standing: 'settled',
  },
  { name: 'nothing was prepared', state: { ...cloudTask, generationTaskId: ' ' }, standing: 'settled' },
  {
    name: 'a lost run is not found again',
    state: { ...cloudTask, generationTaskId: undefined, generationProviderStatus: 'recovering' },
    standing: 'unclear',
  },
  { name: 'an own provider is down', state: { ...ownTask, generationProviderStatus: 'generating' }, standing: 'taken' },
  { name: 'an own provider has failed', state: { ...ownTask, generationProviderStatus: 'fail' }, standing: 'settled' },
  { name: 'an own provider has forgotten it', state: { ...ownTask, generationProviderStatus: TASK_GONE }, standing: 'settled' },
  { name: 'an own provider refused it', state: receipt, standing: 'settled' },
  {
    name: 'an own provider did not answer',
    state: { ...receipt, generationErrorCode: 'PROVIDER_SUBMISSION_UNKNOWN' },
    standing: 'unclear',
  },
  { name: 'an own provider took it', state: { ...receipt, generationProviderStatus: 'submitted' }, standing: 'taken' },
  {
    name: 'the picture that was made in one answer could not be stored',
    state: { ...ownTask, generationProvider: 'openai', generationProviderStatus: 'submitted' },
    standing: 'unclear',
  },
  { name: 'the run goes on', state: { ...cloudTask, status: 'generating' }, standing: 'settled' },
])('where $name, the task is $standing', ({ state, standing }) => expect(readTaskStanding(state)).toBe(standing))

test.each<{ state: JsonRecord; phase: string | undefined }>([
  { state: { ...cloudTask, generationStage: 'waiting_for_service' }, phase: 'confirming' },
  { state: { ...cloudTask, generationProviderStatus: 'asset_backup_pending' }, phase: 'delivering' },
  { state: { ...cloudTask, status: 'complete', generationProviderStatus: 'succeeded' }, phase: undefined },
])('$state is $phase', ({ state, phase }) =>
  expect(getTaskRecoveryPhase({ ...state, status: state.status === 'failed' ? 'generating' : state.status })).toBe(phase),
)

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
  expect(canDesktopUiCancelBeforeSubmission(resumed)).toBe(false)
})

test.each<{ state: JsonRecord; isFree: boolean }>([
  { state: { generationProviderStatus: 'recovering', generationMode: 'local_byok' }, isFree: true },
  { state: { generationProviderStatus: 'recovering', generationMode: 'cloud', generationRunId: 'run' }, isFree: false },
  { state: { generationSource: { source: 'mcp_image_generation' } }, isFree: false },
  { state: { generationSource: { mcpTaskId: 'task' }, generationOwner: 'desktop_ui' }, isFree: true },
  { state: { status: 'generating' }, isFree: false },
])('cancelling $state is free: $isFree', ({ state, isFree }) => {
  expect(canDesktopUiCancelBeforeSubmission({ status: 'queued', ...state })).toBe(isFree)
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
  const claim = (epoch: number, state: JsonRecord = {}) =>
    claimReconnectRecovery({ ...lostConnection, ...state }, 'key', { epoch, at: EARLIER }, claims)
  expect([0, 1, 1, 2].map((epoch) => claim(epoch))).toEqual([false, true, false, true])
  expect(claim(3, { generationErrorCode: 'CLOUD_ASSET_STORE_FAILED' })).toBe(false)
  const timeout = { generationErrorCode: 'GENERATION_TASK_TIMEOUT' }
  expect([NOW, EARLIER].map((failedAt) => claim(3, { ...timeout, failedAt }))).toEqual([false, true])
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

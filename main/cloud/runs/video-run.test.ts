import { expect, test, vi } from 'vitest'
import { readReferenceImageDetail } from '#schema/generation/error-details'
import type { Fault } from '../../../stand-ins/faults'
import { runFfmpeg } from '../../media'
import { openTestCloud, type TestCloud } from '../test-cloud'

const REQUEST = {
  ...{ prompt: 'Gulls rise', generationMode: 'cloud', runId: 'run-1', windowId: 'node-1', durationSeconds: 1, cloudResolution: '480p' },
  cloudPricingVersions: { 'video-model-seedance-2-5': 'prices-1' },
  promptContext: { dialogueOrNarration: 'Look up!', stylePrompt: 'Ink wash' },
}
const RECOVERY = { ...REQUEST, cloudRecoveryOnly: true }
const DIRECTOR = 'video-model-seedance-2-5'

/** Starts a video with a reference, and returns when it hangs at the step. */
async function startUntil({ ask, cloud, sent, addPicture }: TestCloud, step: string, fault: Fault = { kind: 'stall' }) {
  cloud.faults.at(step, fault)
  const request = { ...REQUEST, referenceImages: [{ blobHash: await addPicture('Mei') }] }
  const outcome = ask('generateVideo', request)
  await (fault.kind === 'stall' ? vi.waitUntil(() => sent(step).length > 0) : outcome)
  return { request, outcome }
}

test.for<[string, Fault?]>([['preflight'], ['upload'], ['submit-video', { kind: 'cut', when: 'after' }], ['signed-url']])(
  'a run that ended at %s is finished after a restart, for one charge and with the prompt that it would have had',
  async ([step, fault]) => {
    const studio = await openTestCloud()
    const { cloud, store } = studio
    store.settings.setCloudGenerationModelDefault('video', DIRECTOR)
    const { request } = await startUntil(studio, step, fault)
    const { ask, events } = studio.start()
    expect(await ask('generateVideo', RECOVERY)).toHaveProperty('videoUrl')
    expect(cloud.ledger.charges).toMatchObject([{ model: DIRECTOR, amount: 4 }])
    expect(events.filter(({ canCancelBeforeSubmission }) => canCancelBeforeSubmission)).toEqual([])

    cloud.tasks.failNextTask('GENERATION_FAILED', 'Only its submission matters.')
    await ask('generateVideo', { ...request, runId: 'undisturbed' })
    const [recovered, undisturbed] = cloud.tasks.all.map(({ input }) => ({ ...input, task_id: '', idempotency_key: '' }))
    expect(recovered).toEqual(undisturbed)
    expect(recovered).toHaveProperty('prompt', expect.stringContaining('Ink wash'))
    expect(studio.logged()).not.toContain('"dialogue_or_narration"')
  },
)

test('a video in a format that few browsers play is converted as it arrives', async () => {
  const { ask, cloud, store } = await openTestCloud()
  store.settings.setCloudGenerationModelDefault('video', 'video-model-1')
  const { blobHash } = (await ask('generateVideo', { ...REQUEST, cloudResolution: '1080p' })) as { blobHash: string }
  expect((await runFfmpeg(['-i', store.blobs.getAssetFile(blobHash)!.filePath])).text).toMatch(/Video: h264 .*yuv420p\b/)
  expect(cloud.ledger.charges).toHaveLength(1)
})

test('a run that is cancelled while it uploads says no more, and no recovery buys it', async () => {
  const studio = await openTestCloud()
  const { outcome } = await startUntil(studio, 'upload')
  const told = studio.events.length
  expect(await studio.ask('cancelVideoBeforeSubmission', 'run-1')).toBe(true)
  expect(await outcome).toContain('[GENERATION_CANCELED_BEFORE_SUBMISSION]')
  expect(studio.events).toHaveLength(told)
  expect(await studio.start().ask('generateVideo', RECOVERY)).toContain('[GENERATION_CANCELED_BEFORE_SUBMISSION]')
  expect(studio.sent('submit-video')).toEqual([])
})

test('once it is submitted only the service can cancel it, and refunds it', async () => {
  const studio = await openTestCloud()
  const { ask, cloud } = studio
  const gate = { open: () => {} }
  const { outcome } = await startUntil(studio, 'poll', { kind: 'stall', until: new Promise<void>((open) => (gate.open = open)) })
  expect(await ask('cancelVideoBeforeSubmission', 'run-1')).toBe(false)
  expect(await ask('cancelCloudGenerationTask', cloud.tasks.all[0]!.id)).toMatchObject({ status: 'canceled', refundedCredits: 2 })
  gate.open()
  expect(await outcome).toContain('[GENERATION_TASK_CANCELED]')
})

test('a recovery that finds nothing, or another task, makes none and tells the node whether to ask again', async () => {
  const studio = await openTestCloud()
  const { ask, cloud, events, sent } = studio
  await ask('generateVideo', RECOVERY)
  expect([sent('recovery').length, cloud.tasks.all]).toEqual([5, []])
  expect(events.at(-1)).toMatchObject({ stage: 'failed', errorCode: 'CLOUD_REQUEST_TIMEOUT', retryable: true })

  await startUntil(studio, 'submit-video', { kind: 'cut', when: 'before' })
  await ask('generateVideo', { ...RECOVERY, cloudTaskId: 'gentask_other' })
  expect(events.at(-1)).toMatchObject({ stage: 'failed', errorCode: 'CLOUD_TASK_IDENTITY_MISMATCH', retryable: false })
  expect(cloud.ledger.charges).toEqual([])
})

test('a reference video is quoted, verified and charged at the quote, unless another price was shown', async () => {
  const { ask, cloud, sent, addClip, addPicture } = await openTestCloud()
  const [clip, picture] = await Promise.all([addClip(4), addPicture('Mei')])
  const request = {
    ...REQUEST,
    durationSeconds: 4,
    cloudModelId: DIRECTOR,
    referenceImages: [{ blobHash: picture }],
    referenceMedia: [{ blobHash: clip }],
  }
  expect(await ask('generateVideo', { ...request, generationSource: { maxCredits: 16 } })).toContain('[GENERATION_PRICE_CHANGED]')
  expect(cloud.tasks.all).toEqual([])

  expect(await ask('generateVideo', request)).toMatchObject({ durationSeconds: 4, generationSource: { source: 'cloud_video_generation' } })
  const reference_descriptors = [{ reference_marker: '@Image1' }, { reference_marker: '@Video1' }]
  expect(sent('submit-video')[0]!.json.options).toMatchObject({ max_credits: 24, reference_descriptors })
  expect(sent('upload-init')[0]!.json.items).toMatchObject([{}, { origin_json: { referenceMarker: '@video2' } }])
  expect([sent('verify').length, cloud.ledger.charges[0]!.amount]).toEqual([1, 24])
})

test('a picture that is too small for the model is named before anything is prepared', async () => {
  const { ask, cloud, addPicture } = await openTestCloud()
  const referenceImages = [{ blobHash: await addPicture('Mei') }, { blobHash: await addPicture('Key', 200), label: 'Key' }]
  const failure = String(await ask('generateVideo', { ...REQUEST, cloudModelId: DIRECTOR, referenceImages }))
  expect([readReferenceImageDetail(failure), cloud.tasks.all]).toEqual([{ index: 2, name: 'Key', width: 200, height: 200 }, []])
})

test("an agent's receipt is fetched, but not the interface's own", async () => {
  const studio = await openTestCloud()
  const { store, cloud, provider } = studio
  await startUntil(studio, 'submit-video', { kind: 'cut', when: 'after' })
  const [own] = store.tasks.listGenerationTasks()
  await expect(provider.recoverPersistedMcpVideo(own!, () => {})).rejects.toThrow('[CLOUD_TASK_IDENTITY_MISMATCH]')
  store.tasks.createGenerationTask('receipt', 'video', { ...own!.input, surface: 'mcp' })
  const receipt = store.tasks.setGenerationTaskProviderTaskId('receipt', cloud.tasks.all[0]!.id)
  const video = await provider.recoverPersistedMcpVideo(receipt, () => {})
  expect(video.generationSource).toMatchObject({ source: 'cloud_video_generation_recovery', runId: 'receipt' })
})

import { expect, test } from 'vitest'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import {
  createFailurePatch,
  createProgressPatch,
  createVideoUpscaleRequest,
  type MediaRun,
  readMediaRun,
  type VideoRun,
} from '#schema/canvas/generation-run/index'
import { createNewRunPatch, createResumeRunPatch, isCloudTask, readTaskStanding } from '#schema/canvas/generation-state/index'
import type { MediaGenerationState, VideoGenerationData } from '#schema/canvas/node-data'
import { createSuperResolutionRetryPatch } from '#schema/canvas/video-upscale'
import type { GenerationMode, VideoGenerationRequest } from '#schema/generation/media-requests'
import type { ProgressListener } from '#schema/generation/progress'
import { setFields } from '#schema/production/set-fields'
import type { Fault } from '../../stand-ins/faults'
import type { LoopbackService } from '../../stand-ins/loopback-service'
import { openTestCloud } from '../cloud/test-cloud'
import { startTestProviders, type TestProviders } from '../media-providers/test-providers'
import { createAdapters } from '../shell/capability-services'
import { CapabilityService } from './capability-service'

type Kind = 'image' | 'video'
type Generate = (kind: Kind, request: VideoGenerationRequest, listener: ProgressListener) => Promise<object>

const ORDER = { prompt: 'A ferry leaves.', durationSeconds: 4, resolution: '480p', aspectRatio: '16:9', cloudResolution: '480p' } as const
/** More questions than any provider is asked in that time. */
const HOUR = 2000

/** What goes wrong, and where: the services' steps have the same names. */
const MOMENTS: { name: string; step: 'submit' | 'poll' | 'download'; fault: Fault; times?: number }[] = [
  { name: 'refused', step: 'submit', fault: { kind: 'fail', status: 503, message: 'The model is overloaded.' } },
  { name: 'unclear: no answer', step: 'submit', fault: { kind: 'cut', when: 'after' } },
  { name: 'unclear: an empty answer', step: 'submit', fault: { kind: 'disown', status: 200 } },
  { name: 'unclear: too many requests', step: 'submit', fault: { kind: 'disown', status: 429 } },
  { name: 'unclear: a fault', step: 'submit', fault: { kind: 'disown', status: 503 } },
  { name: 'taken, and the service is gone for an hour', step: 'poll', fault: { kind: 'cut', when: 'before' }, times: HOUR },
  { name: 'running, and the key is refused', step: 'poll', fault: { kind: 'fail', status: 401 }, times: HOUR },
  { name: 'finished, and the storage is down', step: 'download', fault: { kind: 'fail', status: 503 }, times: 30 },
  { name: 'finished, and late at its address', step: 'download', fault: { kind: 'fail', status: 404 }, times: 2 },
  { name: 'being downloaded', step: 'download', fault: { kind: 'cut', when: 'midway' }, times: 30 },
]

/** The cloud says itself when a result is gone. */
const OWN_KEY_MOMENTS: typeof MOMENTS = [
  ...MOMENTS,
  { name: 'finished, and long refused at its address', step: 'download', fault: { kind: 'fail', status: 403 }, times: 15 },
]

/** A node as the interface and agents keep it: what is known of its run is what the main process has told. */
async function run(generate: Generate, kind: Kind, before: MediaGenerationState): Promise<MediaGenerationState> {
  let node = { id: 'node', type: `${kind}-generation`, data: { ...before, status: 'generating' } } as unknown as CanvasWindow
  const now = () => readMediaRun(node) as MediaRun
  const patch = (fields: object | undefined) => (node = { ...node, data: setFields({ ...node.data, ...fields }) })
  const { state, runId } = now()
  const { generationTaskId: taskId, generationProvider } = state
  const inCloud = isCloudTask(state)
  const task = inCloud
    ? { cloudTaskId: taskId, cloudRecoveryOnly: kind === 'video' }
    : { resumeTaskId: taskId, resumeProvider: generationProvider }
  const request = { ...ORDER, runId, windowId: 'node', generationMode: inCloud ? 'cloud' : 'local_byok', ...(taskId && task) }
  try {
    await generate(kind, request as VideoGenerationRequest, (event) => patch(createProgressPatch(now(), event)))
    return { ...now().state, status: 'complete' }
  } catch (error) {
    const { message } = error as Error
    patch(createFailurePatch(now(), message, /^\[(\w+)\]/.exec(message)?.[1]))
    return now().state
  }
}

/** Presses whatever the program offers until the result is there, or until only the user may order it again. */
async function follow(generate: Generate, kind: Kind, mode: GenerationMode, clear: () => void) {
  const order = () => ({ ...createNewRunPatch(crypto.randomUUID(), new Date().toISOString()), generationMode: mode })
  let state = await run(generate, kind, order())
  clear()
  for (let presses = 0; presses < 3 && state.status === 'failed'; presses++) {
    const standing = readTaskStanding(state)
    if (standing === 'unclear') return standing
    state = await run(generate, kind, standing === 'taken' ? { ...state, ...createResumeRunPatch('node', state) } : order())
  }
  return state.status
}

interface Provider {
  name: string
  kind: Kind
  service: (t: TestProviders) => LoopbackService
  choose: (t: TestProviders) => Promise<unknown>
  /** The step that costs money. */
  order?: string
}

const throughProtocol = (kind: Kind, mediaProtocol: 'openrouter' | 'aipai', model = {}, order = 'submit'): Provider => ({
  ...{ name: [mediaProtocol, ...Object.values(model)].join(' '), kind, order },
  service: (t) => t.mediaProtocols,
  async choose(t) {
    await t.keys.setProvider({ provider: 'kie', capability: kind, mediaProtocol, ...t.mediaProtocols[mediaProtocol], ...model })
    await t.keys.setRoute(kind, 'kie')
  },
})

const PROVIDERS: Provider[] = [
  { name: 'Kie', kind: 'image', service: (t) => t.kie, choose: (t) => t.keys.setRoute('image', 'kie') },
  { name: 'OpenAI', kind: 'image', service: (t) => t.openAIImages, choose: (t) => t.keys.setRoute('image', 'openai'), order: 'image' },
  {
    ...{ name: 'Seedream', kind: 'image', order: 'image' },
    service: (t) => t.ark,
    choose: (t) => t.keys.setRoute('image', 'seedream'),
  },
  throughProtocol('image', 'openrouter', {}, 'image'),
  throughProtocol('image', 'aipai'),
  throughProtocol('image', 'aipai', { imageModel: 'nano-banana-pro' }, 'image'),
  { name: 'Kie', kind: 'video', service: (t) => t.kie, choose: (t) => t.keys.setRoute('video', 'kie') },
  { name: 'Volcengine', kind: 'video', service: (t) => t.ark, choose: (t) => t.keys.setRoute('video', 'volcengine') },
  { name: 'Runway', kind: 'video', service: (t) => t.runway, choose: (t) => t.keys.setRoute('video', 'runway') },
  throughProtocol('video', 'openrouter'),
  throughProtocol('video', 'aipai'),
]

async function openProvider({ choose }: Provider) {
  const t = await startTestProviders()
  await choose(t)
  const { store, keys } = t
  const capabilities = new CapabilityService({
    ...{
      store,
      keys,
      adapters: createAdapters(t.services),
      readDuration: async () => 4,
      prepareReferenceAudio: async (request) => request,
    },
    cloud: { cancelVideoBeforeSubmission: () => false } as never,
    textModel: {} as never,
  })
  return { t, capabilities }
}

test.each(PROVIDERS)('a $kind of $name that is cancelled before its order has gone out is not ordered', async (provider) => {
  const { t, capabilities } = await openProvider(provider)
  const request = { ...ORDER, resolution: undefined, runId: 'run', generationMode: 'local_byok' } as const
  const run = provider.kind === 'image' ? capabilities.generateImage(request) : capabilities.generateVideo(request)
  const outcome = run.catch(String)
  let isCanceled = false
  // Nobody reads a key without a pause that is longer.
  for (let turn = 0; turn < 50 && !isCanceled; turn++) {
    await Promise.resolve()
    isCanceled = capabilities.cancelVideoBeforeSubmission('run')
  }
  expect(await outcome).toContain('[GENERATION_CANCELED_BEFORE_SUBMISSION]')
  expect(t.ledger.charges).toEqual([])
})

test.each(PROVIDERS)('whenever a $kind of $name fails, one is paid and comes, or the user is asked', async (provider) => {
  const { kind, service, order = 'submit' } = provider
  const { t, capabilities } = await openProvider(provider)
  const generate: Generate = (_kind, request, listener) =>
    kind === 'image'
      ? capabilities.generateImage({ ...request, resolution: '2K' }, listener)
      : capabilities.generateVideo(request, listener)
  const outcomes: unknown[] = []
  for (const { name, step, fault, times } of OWN_KEY_MOMENTS) {
    const paidBefore = t.ledger.charges.length
    service(t).faults.at(step === 'submit' ? order : step, fault, { times })
    const outcome = await follow(generate, kind, 'local_byok', () => service(t).faults.clear())
    outcomes.push([name, outcome, t.ledger.charges.length - paidBefore])
  }
  const asksUser = ({ name }: (typeof MOMENTS)[number]) => name.startsWith('unclear')
  expect(outcomes).toEqual(OWN_KEY_MOMENTS.map((moment) => [moment.name, asksUser(moment) ? 'unclear' : 'complete', 1]))
})

test.each(['image', 'video'] as const)('whenever a %s of the cloud fails, one is paid and comes', async (kind) => {
  const { cloud, ask, events } = await openTestCloud()
  const generate: Generate = async (_kind, request, listener) => {
    events.length = 0
    const answer = await (kind === 'image' ? ask('generateImage', { ...request, resolution: '1K' }) : ask('generateVideo', request))
    events.forEach(listener)
    if (typeof answer === 'string') throw new Error(answer)
    return answer as object
  }
  const outcomes: unknown[] = []
  for (const { name, step, fault, times } of MOMENTS) {
    const paidBefore = cloud.ledger.charges.length
    cloud.faults.at(step === 'submit' ? `submit-${kind}` : step, fault, { times })
    const outcome = await follow(generate, kind, 'cloud', () => cloud.faults.clear())
    outcomes.push([name, outcome, cloud.ledger.charges.length - paidBefore])
  }
  expect(outcomes).toEqual(MOMENTS.map(({ name }) => [name, 'complete', 1]))
})

test('whenever the enhancement of a clip fails, one is paid and comes', async () => {
  const { cloud, ask, events, addClip } = await openTestCloud()
  const clip = { status: 'complete', videoBlobHash: await addClip(1), videoResultDurationSeconds: 1 } as const
  const outcomes: unknown[] = []
  // Waiting for an hour is the same for every clip.
  const moments = MOMENTS.filter(({ step, fault }) => step !== 'poll' || fault.kind === 'fail')
  for (const { name, step, fault, times } of moments) {
    const paidBefore = cloud.ledger.charges.length
    cloud.faults.at(step === 'submit' ? 'submit-video' : step, fault, { times })
    const node = { id: name, data: { ...clip, superResolution: { phase: 'failed', targetResolution: '1080p' } } as VideoGenerationData }
    const now = () => readMediaRun({ ...node, type: 'video-generation' } as unknown as CanvasWindow) as VideoRun
    const patch = (fields: object | undefined) => (node.data = setFields({ ...node.data, ...fields }))
    for (let presses = 0; presses < 4 && node.data.superResolution?.phase === 'failed'; presses++) {
      patch({ ...createSuperResolutionRetryPatch(node), status: 'generating' })
      events.length = 0
      const answer = await ask('generateVideo', createVideoUpscaleRequest(now()))
      for (const event of events) patch(createProgressPatch(now(), event))
      if (typeof answer === 'string') patch(createFailurePatch(now(), answer, /^\[(\w+)\]/.exec(answer)?.[1]))
      cloud.faults.clear()
    }
    outcomes.push([name, node.data.superResolution?.phase, cloud.ledger.charges.length - paidBefore])
  }
  expect(outcomes).toEqual(moments.map(({ name }) => [name, 'enhancing', 1]))
})

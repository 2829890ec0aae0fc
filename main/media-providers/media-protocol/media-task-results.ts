import { classifyGenerationError } from '#schema/generation/classify-generation-error'
import type { ImageGenerationRequest, VideoGenerationRequest } from '#schema/generation/media-requests'
import type { GeneratedImageAsset, GeneratedVideoAsset } from '#schema/generation/results'
import { type JsonRecord, readString, toList, toRecord, toText } from '#schema/record-reading'
import { type ProgressEmitter, recordPaidTask } from '../../media-submission'
import type { MediaTaskReceipt } from '../../provider-keys'
import { truncateMessage } from '../../provider-keys/provider-messages'
import { type AdapterServices, askForTask, pause } from '../adapter-services'
import { describeResult, storeFetchableImage } from '../generated-assets'
import { detectImageMimeType, imageExtension } from '../image-answer'
import { isPassingFailure, MediaProviderError, ResultStorageError } from '../provider-errors'
import { type Fetch, MB } from '../provider-http'
import { downloadImageResult, downloadVideoResult, MAX_IMAGE_BYTES } from '../result-download'
import { type MediaApiConfig, mediaHttpError, mediaJson, resolveMediaUrl, toMediaApiError } from './media-api'

export type ImageReceipt = MediaTaskReceipt<ImageGenerationRequest, GeneratedImageAsset>
export type VideoReceipt = MediaTaskReceipt<VideoGenerationRequest, GeneratedVideoAsset>

const POLL_INTERVAL_MS = 3000
const MAX_POLL_ATTEMPTS = 1200
const MAX_FAILURES_IN_A_ROW = 3
const ENDED_STATUSES = new Set(['failed', 'cancelled', 'expired'])
/** Fetched again, it would be the same. */
const UNUSABLE = { code: 'PROVIDER_RESPONSE_INVALID', retryable: false }
const RUNNING_STATUSES = new Set(['pending', 'queued', 'in_progress'])

export function unconfirmedSubmission(): Error {
  return new Error('[PROVIDER_SUBMISSION_UNKNOWN] The provider did not confirm this task. It will not be submitted again.')
}

export async function finishImageTask(
  services: AdapterServices,
  receipt: ImageReceipt,
  emit: ProgressEmitter,
): Promise<GeneratedImageAsset> {
  const { id, protocol, config, input, remoteId, resultPath } = receipt
  // The last answer holds the image.
  const ask = async (path: string, report: ProgressEmitter) =>
    toRecord((await poll(services, config, path, report, { timeoutMs: 180_000, maxBytes: 96 * MB })).response)
  let payload = receipt.imagePayload
  if (!payload) {
    if (!remoteId || !resultPath) throw unconfirmedSubmission()
    payload = await ask(resultPath, emit)
    const answered = { ...receipt, imagePayload: payload }
    await recordPaidTask(() => services.keys.mediaTasks.write(answered))
  }
  const data = await readImage(services, payload, emit, resultPath && (() => ask(resultPath, () => {})))
  const mimeType = imageMime(data)
  const fields = { mediaProtocol: protocol, model: config.imageModel, providerTaskId: remoteId ?? id, prompt: input.prompt }
  const origin = receipt.origin ?? describeResult(input, { provider: config.mediaProvider ?? 'kie', ...fields })
  emit({ stage: 'storing' })
  return storeFetchableImage(services.store, origin, { data, mimeType, fileName: `${protocol}-${id}${imageExtension(mimeType, '.png')}` })
}

export async function finishVideoTask(
  services: AdapterServices,
  receipt: VideoReceipt,
  emit: ProgressEmitter,
): Promise<GeneratedVideoAsset> {
  const { id, protocol, config, input, remoteId } = receipt
  if (!remoteId) throw unconfirmedSubmission()
  const path = `/videos/${encodeURIComponent(remoteId)}`
  await poll(services, config, path, emit)
  emit({ stage: 'downloading' })
  const fields = { mediaProtocol: protocol, model: config.videoModel, providerTaskId: remoteId, resolution: config.videoResolution }
  // This download carries the key.
  const fetch: Fetch = (url, init) => services.network.fetch(url, { ...init, redirect: 'error' })
  return downloadVideoResult(services, {
    url: resolveMediaUrl(config, `${path}/content`),
    session: { fetch },
    headers: { Authorization: `Bearer ${config.apiKey}` },
    timeoutMs: 180_000,
    maxBytes: 350 * MB,
    origin: describeResult(input, { provider: config.mediaProvider ?? 'kie', ...fields, prompt: input.prompt }),
    name: `${protocol}-${id}`,
    mimeType: 'video/mp4',
    durationSeconds: input.durationSeconds ?? null,
    refused: (status) => mediaHttpError(status, { status }),
    onStoring: () => emit({ stage: 'storing' }),
  }).catch((error: unknown) => Promise.reject(error instanceof ResultStorageError ? error : toMediaApiError(error)))
}

/** The answer that reports the task as completed. */
async function poll(
  services: AdapterServices,
  config: MediaApiConfig,
  path: string,
  emit: ProgressEmitter,
  { timeoutMs, maxBytes }: { timeoutMs?: number; maxBytes?: number } = {},
): Promise<JsonRecord> {
  let failures = 0
  for (let attempt = 1; attempt <= MAX_POLL_ATTEMPTS; attempt += 1) {
    if (attempt > 1) await pause(services, POLL_INTERVAL_MS)
    let answer: JsonRecord
    try {
      answer = await askForTask(services, () => mediaJson(services.network.fetch, config, path, undefined, timeoutMs, maxBytes))
    } catch (error) {
      // The service works on without a connection, and the paid result is lost with this run.
      if (!isPassingFailure(error)) failures += 1
      if (failures === MAX_FAILURES_IN_A_ROW) throw error
      continue
    }
    failures = 0
    const status = toText(answer.status) || 'unknown'
    emit({ stage: 'polling', providerStatus: status })
    if (status === 'completed') return answer
    if (ENDED_STATUSES.has(status)) throw endedTask(status, answer.error)
    if (!RUNNING_STATUSES.has(status)) {
      throw new Error('[PROVIDER_STATUS_UNKNOWN] Media task status is unknown. Recover this task later; do not resubmit.')
    }
  }
  throw new Error('[PROVIDER_UNAVAILABLE] Media task is still running. Recover the existing task later.')
}

/** The reason is the service's, or that of the model's maker behind it. */
export function endedTask(status: string, error: unknown): Error {
  const reason = toText(error) || [readString(error, 'code'), readString(error, 'message')].filter(Boolean).join(': ')
  if (!reason) return new Error(`[PROVIDER_UNAVAILABLE] Media task ${status}.`)
  const code = classifyGenerationError(reason, undefined, 'PROVIDER_FAILED')
  return new MediaProviderError(`[${code}] Media task ${status}: ${truncateMessage(reason)}`, { code })
}

async function readImage(
  services: AdapterServices,
  payload: JsonRecord,
  emit: ProgressEmitter,
  askAgain: (() => Promise<JsonRecord>) | undefined | '',
): Promise<Buffer> {
  const [entry] = toList(payload.data)
  const base64 = readString(entry, 'b64_json')
  if (base64) {
    if (base64.length > 1.4 * MAX_IMAGE_BYTES || /[^A-Za-z\d+/=\r\n]/.test(base64))
      throw new MediaProviderError('Invalid generated image encoding.', UNUSABLE)
    return Buffer.from(base64, 'base64')
  }
  const url = readImageUrl(payload)
  emit({ stage: 'downloading' })
  const renewUrl = askAgain && (async () => readImageUrl(await askAgain()))
  return (await downloadImageResult(services, { url, timeoutMs: 60_000, ...(renewUrl && { renewUrl }) })).data
}

function readImageUrl({ data }: JsonRecord): string {
  const url = readString(toList(data)[0], 'url') ?? ''
  if (!/^https?:\/\//.test(url)) throw new Error('[PROVIDER_UNAVAILABLE] Media result contains no image.')
  return url
}

function imageMime(data: Buffer): string {
  if (data.length > MAX_IMAGE_BYTES) throw new MediaProviderError('Generated image is too large.', UNUSABLE)
  const mimeType = detectImageMimeType(data)
  if (!mimeType) throw new MediaProviderError('Unsupported generated image format; expected PNG, JPEG, or WebP.', UNUSABLE)
  return mimeType
}

import type { VideoProviderConfig } from '#schema/generation/provider-configs'
import type { GeneratedVideoAsset } from '#schema/generation/results'
import { type JsonRecord, readString, toRecord, toText } from '#schema/record-reading'
import type { ProgressEmitter } from '../../media-submission'
import { parseJsonOrNothing, truncateMessage } from '../../provider-keys/provider-messages'
import { type AdapterServices, askForTask, pause } from '../adapter-services'
import { ResultStorageError, SUBMISSION_UNKNOWN } from '../provider-errors'
import { fetchWithTimeout, joinUrl, jsonHeaders, placeOrder, readRequestId } from '../provider-http'
import { downloadVideoResult, type VideoResultDownload } from '../result-download'
import {
  createHttpError,
  createTimeoutError,
  normalizeVolcengineRequestError,
  type VolcengineStage,
  VolcengineVideoProviderError,
} from './volcengine-errors'

const STAGES: Record<VolcengineStage, { timeoutMs: number; attempts: number }> = {
  // Once, since a second request is a second payment. It can carry tens of megabytes of references.
  create_task: { timeoutMs: 300_000, attempts: 1 },
  // The pauses make an hour in all, which is how long the studio waits.
  get_task: { timeoutMs: 30_000, attempts: 120 },
  // It is tried again by the download itself.
  download_video: { timeoutMs: 60_000, attempts: 1 },
}
const TASKS_PATH = '/contents/generations/tasks'
const FAILED_STATUSES = new Set(['failed', 'cancelled', 'canceled', 'expired'])
const POLL_INTERVAL_MS = 4000
const MAX_POLL_ATTEMPTS = 900
const RETRY_BASE_DELAY_MS = 2000
const MAX_RETRY_DELAY_MS = 30_000

export class VolcengineVideoApiClient {
  readonly #services: AdapterServices
  readonly #config: VideoProviderConfig

  constructor(services: AdapterServices, config: VideoProviderConfig) {
    this.#services = services
    this.#config = config
  }

  async createTask(body: JsonRecord): Promise<string> {
    const id = readString(await this.#requestJson('create_task', TASKS_PATH, JSON.stringify(body)), 'id')
    if (id) return id
    throw new VolcengineVideoProviderError('Volcengine create-task response did not include an id.', { code: SUBMISSION_UNKNOWN })
  }

  /** The address of the video. */
  async waitForTask(taskId: string, referenceMediaCount: number, emit: ProgressEmitter): Promise<string> {
    for (let pollAttempt = 1; pollAttempt <= MAX_POLL_ATTEMPTS; pollAttempt += 1) {
      if (pollAttempt > 1) await pause(this.#services, POLL_INTERVAL_MS)
      const task = await askForTask(this.#services, () => this.#requestJson('get_task', `${TASKS_PATH}/${encodeURIComponent(taskId)}`))
      const status = toText(task.status).toLowerCase()
      emit({ stage: 'polling', taskId, pollAttempt, providerStatus: status, referenceMediaCount })
      if (FAILED_STATUSES.has(status)) throw new VolcengineVideoProviderError(readProviderError(task) ?? `Volcengine task ${status}.`)
      if (status !== 'succeeded') continue
      const url = readString(task.content, 'video_url')
      if (!url) throw new VolcengineVideoProviderError('Volcengine task completed without a video URL.')
      return url
    }
    throw new VolcengineVideoProviderError('Volcengine task polling timed out.')
  }

  async downloadVideo(video: Omit<VideoResultDownload, 'timeoutMs'>): Promise<GeneratedVideoAsset> {
    if (!/^https?:$/.test(new URL(video.url).protocol)) throw new VolcengineVideoProviderError('Volcengine result URL must use http(s).')
    return this.#attempt('download_video', () =>
      downloadVideoResult(this.#services, { ...video, timeoutMs: STAGES.download_video.timeoutMs }),
    )
  }

  #requestJson(stage: VolcengineStage, path: string, body?: string): Promise<JsonRecord> {
    const { timeoutMs } = STAGES[stage]
    const limits = { timeoutMs, timedOut: () => createTimeoutError(stage, timeoutMs) }
    const request = { method: body ? 'POST' : 'GET', headers: jsonHeaders(this.#config.apiKey), body }
    return this.#attempt(stage, async (attempt) => {
      const details = { stage, method: request.method, path, attempt }
      const started = Date.now()
      console.info(JSON.stringify({ event: 'volcengine_video_http_request', ...details, bodyBytes: Buffer.byteLength(body ?? '') }))
      const exchange = [this.#services.network.fetch, joinUrl(this.#config.baseUrl, path), request, limits] as const
      const isOrder = stage === 'create_task'
      const answer = await (isOrder ? placeOrder(VolcengineVideoProviderError, ...exchange) : fetchWithTimeout(...exchange))
      const { ok, status, text } = answer
      const result = toRecord(parseJsonOrNothing(text))
      const requestId = readRequestId(answer)
      if (!ok) {
        const reason = readProviderError(result) ?? (truncateMessage(text) || `Volcengine Ark HTTP ${status}.`)
        throw createHttpError(stage, status, requestId, reason)
      }
      console.info(JSON.stringify({ event: 'volcengine_video_http_response', ...details, durationMs: Date.now() - started, requestId }))
      return result
    })
  }

  async #attempt<Result>(stage: VolcengineStage, work: (attempt: number) => Promise<Result>): Promise<Result> {
    for (let attempt = 1; ; attempt += 1) {
      try {
        return await work(attempt)
      } catch (cause) {
        if (cause instanceof ResultStorageError) throw cause
        const error = normalizeVolcengineRequestError(cause, stage)
        if (!error.retryable || attempt === STAGES[stage].attempts) throw error
        console.warn(JSON.stringify({ event: 'volcengine_video_http_retry', stage, attempt, message: error.message }))
        await pause(this.#services, Math.min(RETRY_BASE_DELAY_MS * attempt, MAX_RETRY_DELAY_MS))
      }
    }
  }
}

function readProviderError(body: JsonRecord): string | undefined {
  const text = readString(body.error, 'message') ?? readString(body, 'message', 'error_message')
  // The code tells more than the status: an overdue account is "forbidden", too.
  return text && truncateMessage([readString(body.error, 'code'), text].filter(Boolean).join(': '))
}

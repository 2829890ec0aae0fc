import { setTimeout as sleep } from 'node:timers/promises'
import { runWithConcurrency } from '#schema/run-with-concurrency'
import { referenceUploadConcurrency } from './reference-upload'

export interface TaskUploadTarget {
  asset_id: string
  uploaded?: boolean
  upload?: { expires_at?: string | null } | null
}

export interface TaskUploadStep {
  stage: 'refresh' | 'upload' | 'verify'
  assetId: string
  elapsedMs: number
  success: boolean
}

export interface DirectTaskReferenceBatchOptions<Target extends TaskUploadTarget> {
  targets: readonly Target[]
  /** They decide how many are sent at a time. */
  fileSizes: readonly number[]
  /** For the whole batch. */
  timeoutMs: number
  signal?: AbortSignal
  onStage?(step: TaskUploadStep): void
  isTransient(error: unknown): boolean
  /** The service hasn't seen the object yet. */
  isPending(error: unknown): boolean
  refresh(assetId: string, remainingMs: number): Promise<Target>
  complete(assetId: string, remainingMs: number): Promise<unknown>
  upload(target: Target, signal: AbortSignal, remainingMs: number): Promise<unknown>
}

const LAST_ATTEMPT = 2
const EXPIRY_MARGIN_MS = 30_000

/** Sends the references of a cloud task to their signed addresses. Only the service's confirmation tells that one has arrived. */
export async function uploadDirectTaskReferenceBatch<Target extends TaskUploadTarget>(
  options: DirectTaskReferenceBatchOptions<Target>,
): Promise<void> {
  const failure = new AbortController()
  const signal = options.signal ? AbortSignal.any([options.signal, failure.signal]) : failure.signal
  const deadline = Date.now() + options.timeoutMs

  function remaining(): number {
    signal.throwIfAborted()
    const left = deadline - Date.now()
    if (left <= 0) throw new Error('Reference upload deadline exceeded.')
    return left
  }

  const pause = (attempt: number) => sleep(Math.min(250 * (attempt + 1), remaining()), undefined, { signal }).catch(remaining)

  async function measure<Result>(stage: TaskUploadStep['stage'], assetId: string, step: (remainingMs: number) => Promise<Result>) {
    const [remainingMs, started] = [remaining(), Date.now()]
    let success = false
    try {
      const result = await step(remainingMs)
      success = true
      return result
    } finally {
      try {
        options.onStage?.({ stage, assetId, elapsedMs: Date.now() - started, success })
      } catch {
        // An observer must not end an upload.
      }
    }
  }

  async function retry<Result>(step: () => Promise<Result>, pendingCounts = false): Promise<Result> {
    for (let attempt = 0; ; attempt += 1) {
      try {
        return await step()
      } catch (error) {
        signal.throwIfAborted()
        if (attempt === LAST_ATTEMPT || !(options.isTransient(error) || (pendingCounts && options.isPending(error)))) throw error
        await pause(attempt)
      }
    }
  }

  async function send(first: Target): Promise<void> {
    const id = first.asset_id
    const refresh = () => retry(() => measure('refresh', id, (ms) => options.refresh(id, ms)))
    let target = first
    for (let attempt = 0; !target.uploaded; attempt += 1) {
      if (Date.parse(target.upload?.expires_at ?? '') <= Date.now() + EXPIRY_MARGIN_MS) target = await refresh()
      if (target.uploaded) return
      // A send whose answer was lost may have arrived.
      await measure('upload', id, (ms) => options.upload(target, signal, ms)).catch(() => signal.throwIfAborted())
      try {
        await retry(() => measure('verify', id, (ms) => options.complete(id, ms)), true)
        return
      } catch (error) {
        if (attempt === LAST_ATTEMPT || !options.isPending(error)) throw error
      }
      target = await refresh()
      if (!target.uploaded) await pause(attempt)
    }
  }

  await runWithConcurrency(options.targets, referenceUploadConcurrency(options.fileSizes), (target) =>
    send(target).catch((error: unknown) => failure.abort(error)),
  )
  failure.signal.throwIfAborted()
  signal.throwIfAborted()
}

import { isCanceledBeforeSubmission } from '#schema/generation/generation-error'
import { type GenerationProgressEvent, type ProgressListener, sameGenerationProgressBoundary } from '#schema/generation/progress'

/** Long enough for a page that was reloaded to ask again. */
export const SETTLED_RUN_RETENTION_MS = 60_000

interface TrackedRun<Result> {
  promise: Promise<Result>
  listeners: Set<ProgressListener>
  settled: boolean
  latestProgress?: GenerationProgressEvent
}

/** Lets a repeated request join the run with its id, so that nothing is paid for twice. */
export class GenerationRunRegistry<Result> {
  readonly #runs = new Map<string, TrackedRun<Result>>()

  run(runId: string, listener: ProgressListener | undefined, execute: (emit: ProgressListener) => Promise<Result>): Promise<Result> {
    const key = runId.trim()
    const known = this.#runs.get(key)
    if (known) return join(known, listener)

    // It starts when its entry is there, so that even a request that it makes itself would join.
    const promise: Promise<Result> = Promise.resolve().then(() => this.#track(key, run, execute))
    const run: TrackedRun<Result> = { promise, listeners: new Set(listener ? [listener] : []), settled: false }
    this.#runs.set(key, run)
    return promise
  }

  /** In progress, or ended a moment ago with an outcome that is given again. */
  has(runId: string): boolean {
    return this.#runs.has(runId.trim())
  }

  isActive(runId: string): boolean {
    return this.#runs.get(runId.trim())?.settled === false
  }

  async #track(key: string, run: TrackedRun<Result>, execute: (emit: ProgressListener) => Promise<Result>): Promise<Result> {
    let retained = true
    try {
      return await execute((event) => {
        run.latestProgress = event
        for (const listener of run.listeners) emitProgress(listener, event)
      })
    } catch (error) {
      // A request that was still on its way must not submit what the user has just cancelled.
      retained = isCanceledBeforeSubmission(error)
      throw error
    } finally {
      run.settled = true
      run.listeners.clear()
      if (retained) setTimeout(() => this.#runs.delete(key), SETTLED_RUN_RETENTION_MS).unref()
      else this.#runs.delete(key)
    }
  }
}

/** Holds back events that tell nothing new. */
export function createGenerationProgressForwarder(listener: ProgressListener | undefined): ProgressListener {
  let last: GenerationProgressEvent | undefined
  return (event) => {
    if (last && sameGenerationProgressBoundary(last, event)) return
    last = event
    if (listener) emitProgress(listener, event)
  }
}

/** A listener's fault must not end a run that is paid for. */
export function emitProgress(listener: ProgressListener, event: GenerationProgressEvent): void {
  try {
    listener(event)
  } catch (error) {
    console.warn('[generation] progress listener failed', error)
  }
}

function join<Result>(run: TrackedRun<Result>, listener: ProgressListener | undefined): Promise<Result> {
  if (listener && !run.settled) {
    run.listeners.add(listener)
    if (run.latestProgress) queueMicrotask(() => emitProgress(listener, run.latestProgress!))
  }
  return run.promise
}

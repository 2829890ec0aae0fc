import type { MediaGenerationRequest } from '#schema/generation/media-requests'
import type { ProgressListener } from '#schema/generation/progress'
import { toText } from '#schema/record-reading'
import { GenerationSubmissionControl } from '../cloud'

/** The orders for the user's own providers that haven't gone out, and can be stopped for free until then. */
export class OwnKeySubmissions {
  /** By run id. */
  readonly #controls = new Map<string, GenerationSubmissionControl>()

  /** Every adapter says "submitting" just before its order, and nothing is ordered when that fails. */
  async run<Result>(
    { runId, resumeTaskId, generationMode }: MediaGenerationRequest,
    listener: ProgressListener,
    execute: (listener: ProgressListener) => Promise<Result>,
  ): Promise<Result> {
    const id = toText(runId)
    if (!id || resumeTaskId || generationMode === 'cloud') return execute(listener)
    const control = new GenerationSubmissionControl()
    this.#controls.set(id, control)
    try {
      return await execute((event) => {
        if (event.stage === 'submitting') control.beginSubmission()
        if (!control.signal.aborted) listener({ ...event, canCancelBeforeSubmission: control.canCancel })
      })
    } finally {
      this.#controls.delete(id)
    }
  }

  cancel(runId: string): boolean {
    return this.#controls.get(runId.trim())?.cancel() ?? false
  }
}

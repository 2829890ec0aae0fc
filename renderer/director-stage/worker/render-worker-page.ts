/*
 * Settles each job as one answer object, holding either a result or an error text, so the caller's
 * promise is not rejected when a job fails. Errors come from the job itself, from uncaught page
 * errors and from unhandled rejections. A promise settles only once, so the first of these counts
 * and later ones change nothing.
 */
import type { DesktopRenderJob, DesktopRenderResult, RenderWorkerPage } from '#bridge/render-jobs'
import { inspectImageEdit, normalizeImageEdit, prepareImageEdit } from './image-edit-jobs'

/** A page serves one job, so whatever goes wrong on it is that job's failure. */
export function createRenderWorkerPage(root: HTMLElement): RenderWorkerPage {
  return {
    run: (job) =>
      new Promise((answer) => {
        const fail = (error: string) => answer({ error })
        addEventListener('error', ({ message }) => fail(message))
        addEventListener('unhandledrejection', ({ reason }) => fail(String(reason)))
        runJob(job, root, fail).then(
          (result) => answer({ result }),
          (error) => fail(String(error)),
        )
      }),
  }
}

async function runJob(job: DesktopRenderJob, root: HTMLElement, fail: (error: string) => void): Promise<DesktopRenderResult> {
  switch (job.kind) {
    case 'inspect_image_edit':
      return inspectImageEdit(job)
    case 'normalize_image_edit':
      return normalizeImageEdit(job)
    case 'prepare_image_edit':
      return prepareImageEdit(job)
    case 'capture_director_stage':
      // Loaded only when such a job arrives; the other kinds need neither the page's root nor
      // fail.
      return (await import('./capture-job')).captureDirectorStage(job, root, fail)
  }
}

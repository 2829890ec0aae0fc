/*
 * Runs render jobs one after another, each through runInWorkerWindow. A director stage capture
 * first has its stored panorama turned into a data URL, and then joins the queue that #lastJob
 * holds. The caller gets the outcome or error of its own job.
 */
import { readFile } from 'node:fs/promises'
import type { DesktopRenderJob, DesktopRenderResult, RenderJobKind } from '#bridge/render-jobs'
import type { DirectorStageData } from '#schema/production/director-stage/director-stage'
import { findPanoramaBlobHash, PANORAMA_UNAVAILABLE } from '#schema/production/director-stage/director-stage-panorama'
import { runInWorkerWindow, type WorkerWindows } from './worker-window'

interface Deps {
  windows: WorkerWindows
  findAssetFile(blobHash: string): { filePath: string; mimeType: string | null } | null | undefined
}

/** Runs code of the interface for the main process. It stores nothing: that is for whoever sent the job. */
export class RenderWorker {
  readonly #deps: Deps
  #lastJob: Promise<unknown> = Promise.resolve()

  constructor(deps: Deps) {
    this.#deps = deps
  }

  /** Jobs wait for each other, since each starts a browser. */
  runDesktopRenderJob<Kind extends RenderJobKind>(job: DesktopRenderJob & { kind: Kind }): Promise<DesktopRenderResult<Kind>>
  async runDesktopRenderJob(job: DesktopRenderJob): Promise<DesktopRenderResult> {
    // This comes before queueing, so a missing panorama fails at once without taking a turn, and a
    // job of another kind sent meanwhile may go first.
    const whole = job.kind === 'capture_director_stage' ? { ...job, data: await this.#embedPanorama(job.data) } : job
    const result = this.#lastJob.then(() => runInWorkerWindow(this.#deps.windows, whole))
    // The queue forgets failures, or one rejected job would make every later one reject without
    // running. The caller still sees the error through result.
    this.#lastJob = result.catch(() => {})
    return result
  }

  /** The page can't read stored media. */
  async #embedPanorama(data: DirectorStageData): Promise<DirectorStageData> {
    const { panorama } = data.stage
    const blobHash = panorama && findPanoramaBlobHash(panorama)
    if (!panorama || !blobHash) return data
    const file = this.#deps.findAssetFile(blobHash)
    if (!file) throw new Error(PANORAMA_UNAVAILABLE)
    const imageUrl = `data:${file.mimeType ?? 'image/png'};base64,${await readFile(file.filePath, 'base64')}`
    const { name, rotation, radius } = panorama
    // Builds copies, so the sender's data keeps its stored reference.
    return { ...data, stage: { ...data.stage, panorama: { imageUrl, name, rotation, radius } } }
  }
}

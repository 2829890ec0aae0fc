import type { DesktopRenderJob, DesktopRenderResult } from '#bridge/render-jobs'
import { toRecord } from '#schema/record-reading'
import { BrowserError } from '../platform/browser/browser-error'
import { INTERFACE_ORIGIN } from '../platform/page-server/own-addresses'
import type { AppWindow, AppWindowOptions } from '../platform/windows/app-window'

export type WorkerWindow = Pick<AppWindow, 'on' | 'loadUrl' | 'evaluate' | 'close'>

export interface WorkerWindows {
  openWorker(options: AppWindowOptions): Promise<WorkerWindow>
}

const JOB_LIMIT_MS = 60_000
const EXITED = 'Desktop render worker exited.'
const WINDOW = { width: 960, height: 540, title: 'TovanStudio local renderer', backgroundColor: '#000000' }

/** Gives one job a hidden window of its own. The first outcome counts, and the window is closed after any. */
export async function runInWorkerWindow(windows: WorkerWindows, job: DesktopRenderJob): Promise<DesktopRenderResult> {
  const window = await windows.openWorker(WINDOW)
  let limit: NodeJS.Timeout | undefined
  try {
    return await new Promise((resolve, reject) => {
      limit = setTimeout(() => reject(new Error('Desktop rendering timed out.')), JOB_LIMIT_MS)
      window.on('page-gone', () => reject(new Error(EXITED)))
      window.on('closed', () => reject(new Error('Desktop render worker closed.')))
      askPage(window, job).then(resolve, (error) => reject(hasEnded(error) ? new Error(EXITED, { cause: error }) : error))
    })
  } finally {
    clearTimeout(limit)
    // One that has crashed may be gone already.
    await window.close().catch(() => {})
  }
}

async function askPage(window: WorkerWindow, job: DesktopRenderJob): Promise<DesktopRenderResult> {
  await window.loadUrl(`${INTERFACE_ORIGIN}/render-worker.html`)
  const { result, error } = toRecord(await window.evaluate(`tovanRenderWorker.run(JSON.parse(${JSON.stringify(JSON.stringify(job))}))`))
  if (typeof error === 'string' && error) throw new Error(error)
  if (toRecord(result).kind !== job.kind) throw new Error('Invalid desktop render result.')
  return result as DesktopRenderResult
}

/** Of a browser that is killed, the request under way hears before the window does. */
const hasEnded = (error: unknown) => error instanceof BrowserError && error.code === 'gone'

import { mkdir, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { AppInfo, AppLife } from '../platform/app-life'
import type { AppWindow } from '../platform/windows/app-window'
import type { StartupDiagnostics } from './logs'
import type { StartupOutcome } from './main-window'

const IS_READY = "Boolean(window.tovan) && document.getElementById('root')?.childElementCount > 0"

interface SmokeCheck {
  info: Pick<AppInfo, 'version'>
  life: Pick<AppLife, 'quit'>
  startupLog: Pick<StartupDiagnostics, 'info'>
  readyFile: string
}

/** Tells an automated start in `readyFile` that the interface is up, and ends the program. */
export async function completePackagedStartupSmoke(
  { info, life, startupLog, readyFile }: SmokeCheck,
  window: AppWindow,
  startupOutcome: StartupOutcome,
): Promise<void> {
  await sleep(500)
  if (!(await window.evaluate(IS_READY, { userGesture: true }))) throw new Error('The interface or its bridge script did not become ready.')
  await mkdir(dirname(readyFile), { recursive: true })
  const report = { appVersion: info.version, arch: process.arch, platform: process.platform, rendererReady: true, startupOutcome }
  await writeFile(readyFile, `${JSON.stringify(report)}\n`)
  startupLog.info('packaged-startup-smoke-complete', { readyFile })
  setTimeout(() => void life.quit(), 100)
}

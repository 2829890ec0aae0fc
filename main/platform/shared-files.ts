import { renameSync } from 'node:fs'
import { rename } from 'node:fs/promises'
import { setTimeout as delay } from 'node:timers/promises'
import { isRecord } from '#schema/record-reading'

const MOST_ATTEMPTS = 8
const RETRY_STEP_MS = 25

export function renameReplacingWithWindowsRetry(source: string, target: string, check?: () => Promise<void> | void): Promise<void> {
  return retryWhileShared(() => rename(source, target), check)
}

/** For steps that nothing else of the program may come between. It holds the program for less than a second. */
export function renameSyncWithWindowsRetry(source: string, target: string): void {
  for (let attempt = 1; ; attempt++) {
    try {
      return renameSync(source, target)
    } catch (error) {
      if (attempt === MOST_ATTEMPTS || !isWindowsSharingFailure(error)) throw error
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, RETRY_STEP_MS * attempt)
    }
  }
}

/** On Windows, virus scanners and indexers hold new files for a moment. */
export function isWindowsSharingFailure(error: unknown): boolean {
  return process.platform === 'win32' && ['EPERM', 'EACCES', 'EBUSY'].includes(isRecord(error) ? String(error.code) : '')
}

/** Fails where another program keeps a file from being moved or replaced, as only Windows has it. */
export async function assertNotHeld(path: string): Promise<void> {
  if (process.platform === 'win32') await rename(path, path)
}

export async function retryWhileShared<Result>(work: () => Promise<Result>, check?: () => Promise<void> | void): Promise<Result> {
  for (let attempt = 1; ; attempt++) {
    await check?.()
    try {
      return await work()
    } catch (error) {
      if (attempt === MOST_ATTEMPTS || !isWindowsSharingFailure(error)) throw error
      await delay(RETRY_STEP_MS * attempt)
    }
  }
}

import { rename } from 'node:fs/promises'
import { setTimeout as delay } from 'node:timers/promises'
import { isRecord } from '#schema/record-reading'

const MOST_ATTEMPTS = 8
const RETRY_STEP_MS = 25

export function renameReplacingWithWindowsRetry(source: string, target: string, check?: () => Promise<void> | void): Promise<void> {
  return retryWhileShared(() => rename(source, target), check)
}

/** On Windows, virus scanners and indexers hold new files for a moment. */
export function isWindowsSharingFailure(error: unknown): boolean {
  return process.platform === 'win32' && ['EPERM', 'EACCES', 'EBUSY'].includes(isRecord(error) ? String(error.code) : '')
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

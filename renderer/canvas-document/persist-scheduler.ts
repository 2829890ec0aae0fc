interface Pauses {
  /** Between the last change and the save. */
  delayMs?: number
  /** Between the first change and the save, while one follows the other. */
  maxWaitMs?: number
}

export interface PersistScheduler {
  /** A change that `canWait` is saved when there is a pause, or with others. */
  schedule(options?: { canWait?: boolean }): void
  cancel(): void
}

/**
 * Calls `persist` a moment after the last change, and now and then while changes go on. It keeps no document: by the time of
 * the save the newest one may hold what others have added, and an older one would delete that.
 */
export function createCanvasDocumentPersistScheduler(
  persist: () => void,
  { delayMs = 250, maxWaitMs = 1000 }: Pauses = {},
): PersistScheduler {
  let timer: ReturnType<typeof setTimeout> | undefined
  let firstAt: number | undefined
  function cancel() {
    clearTimeout(timer)
    firstAt = undefined
  }
  return {
    schedule({ canWait = false } = {}) {
      clearTimeout(timer)
      const now = performance.now()
      if (!canWait) firstAt ??= now
      const pause = Math.max(0, Math.min(delayMs, (firstAt ?? now) + maxWaitMs - now))
      timer = setTimeout(() => {
        cancel()
        persist()
      }, pause)
    },
    cancel,
  }
}

import type { AppWindow } from './app-window'

const MOST_CRASHES = 3
const WITHIN_MS = 60_000

/**
 * Loads a page that crashed anew. One that keeps crashing is left to the browser, which shows a message with a button to try
 * again.
 */
export function reloadAfterCrash(window: AppWindow) {
  let crashes: number[] = []
  window.on('page-gone', () => {
    const now = performance.now()
    crashes = [...crashes.filter((time) => now - time < WITHIN_MS), now]
    if (crashes.length < MOST_CRASHES) window.reload().catch(() => {})
  })
}

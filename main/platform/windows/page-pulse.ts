import type { PageSession } from '../browser/page-session'

const PULSE_MS = 5_000

/** Tells when a page stops answering for five to ten seconds, and when it answers again. Returns the function that ends the watch. */
export function watchPulse(page: PageSession, tell: (responsive: boolean) => void): () => void {
  let waiting = false
  let responsive = true
  let dialogOpen = false
  page.on('Page.javascriptDialogOpening', () => (dialogOpen = true))
  page.on('Page.javascriptDialogClosed', () => (dialogOpen = false))

  function set(next: boolean) {
    if (next !== responsive) tell((responsive = next))
  }

  const timer = setInterval(() => {
    if (waiting) return set(dialogOpen)
    waiting = true
    const answered = () => {
      waiting = false
      set(true)
    }
    // A page that was left meanwhile refuses to answer: that is a sign of life, too.
    page.send('Runtime.evaluate', { expression: '0' }).then(answered, answered)
  }, PULSE_MS)
  return () => clearInterval(timer)
}

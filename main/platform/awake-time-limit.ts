const STEPS = 20

/**
 * For work on this computer, such as a run of ffmpeg. Unlike `AbortSignal.timeout` it doesn't count the time for which the computer
 * sleeps: after that the work goes on where it was.
 */
export function awakeTimeLimit(limitMs: number): AbortSignal {
  const limit = new AbortController()
  let stepsLeft = STEPS
  // Of the steps that a sleep has skipped one is made up for.
  const timer = setInterval(() => {
    if (--stepsLeft > 0) return
    clearInterval(timer)
    limit.abort(new DOMException('The operation was aborted due to timeout', 'TimeoutError'))
  }, limitMs / STEPS).unref()
  return limit.signal
}

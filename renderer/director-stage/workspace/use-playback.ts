/*
 * While the stage plays, each animation frame tells the session how many seconds passed since the
 * one before, so 16 ms arrive as 0.016. Pausing or unmounting ends the loop.
 */
import { useEffect } from 'react'
import { useStageSession, useWorkspaceState } from './session-context'

/** Moves the playhead by the clock while the stage plays. */
export function usePlayback(): void {
  const { advancePlayback } = useStageSession()
  const playing = useWorkspaceState((state) => state.playing)
  useEffect(() => {
    if (!playing) return
    let previous = performance.now()
    let frame = requestAnimationFrame(function advance(now) {
      // Booked before the advance and kept in `frame`, so the cleanup cancels the newest request.
      frame = requestAnimationFrame(advance)
      advancePlayback((now - previous) / 1000)
      previous = now
    })
    return () => cancelAnimationFrame(frame)
  }, [playing, advancePlayback])
}

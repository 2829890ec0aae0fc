import { useCallback, useEffect, useRef, useState } from 'react'
import type { GeneratedScriptShot } from '#schema/production/generated-script'

/** The scroll that a navigation causes must not move the active unit. It may begin late, and take longer on a busy computer. */
const SCROLL_START_MS = 800
const SCROLL_PAUSE_MS = 500
const HIGHLIGHT_MS = 1800

interface Position {
  activeShotId?: string | undefined
  returnShotId?: string | undefined
  /** Scrolled to, and highlighted for a moment. */
  destination?: { shotId: string } | undefined
}

export type ShotNavigation = ReturnType<typeof useShotNavigation>

/** Which unit is under review, and the way back from a jump. */
export function useShotNavigation(shots: readonly GeneratedScriptShot[]) {
  const [{ activeShotId, returnShotId, destination }, setPosition] = useState<Position>({ activeShotId: shots[0]?.id })
  const lockedUntil = useRef(0)
  const exists = (shotId: string | undefined) => shots.some(({ id }) => id === shotId)

  useEffect(() => {
    if (!destination) return
    lockedUntil.current = performance.now() + SCROLL_START_MS
    const timer = setTimeout(() => setPosition((position) => ({ ...position, destination: undefined })), HIGHLIGHT_MS)
    return () => clearTimeout(timer)
  }, [destination])

  const navigateToShot = useCallback((shotId: string) => {
    setPosition((before) => ({
      activeShotId: shotId,
      returnShotId: before.activeShotId === shotId ? before.returnShotId : before.activeShotId,
      destination: { shotId },
    }))
  }, [])

  const followScroll = useCallback((shotId: string | undefined) => {
    const now = performance.now()
    if (now < lockedUntil.current) {
      lockedUntil.current = Math.max(lockedUntil.current, now + SCROLL_PAUSE_MS)
      return
    }
    setPosition((position) => (position.activeShotId === shotId ? position : { ...position, activeShotId: shotId }))
  }, [])

  const goBack = (shotId: string) => setPosition({ activeShotId: shotId, destination: { shotId } })
  return {
    activeShotId: exists(activeShotId) ? activeShotId : shots[0]?.id,
    destination,
    navigateToShot,
    followScroll,
    navigateBack: returnShotId && exists(returnShotId) ? () => goBack(returnShotId) : undefined,
  }
}

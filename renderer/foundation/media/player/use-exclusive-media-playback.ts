import { useEffect, useEffectEvent, useId } from 'react'

/** What pauses each player of the interface. */
const exclusiveMediaListeners = new Map<string, () => void>()

/** Only one player plays at a time: the one that started last. */
export function useExclusiveMediaPlayback(isPlaying: boolean, pause: () => void): void {
  const id = useId()
  const pauseThis = useEffectEvent(pause)
  useEffect(() => {
    exclusiveMediaListeners.set(id, () => pauseThis())
    return () => void exclusiveMediaListeners.delete(id)
  }, [id])
  useEffect(() => {
    if (!isPlaying) return
    for (const [other, pauseOther] of exclusiveMediaListeners) if (other !== id) pauseOther()
  }, [id, isPlaying])
}

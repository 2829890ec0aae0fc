import { type RefObject, useEffect, useEffectEvent } from 'react'

/** Tells when a closing panel has come to rest: its movement has ended or was cut short, or there is none. */
export function useClosedPanel(panelRef: RefObject<HTMLElement | null>, isClosing: boolean, onClosed: () => void): void {
  const tellClosed = useEffectEvent(onClosed)
  useEffect(() => {
    const panel = panelRef.current
    if (!isClosing || !panel) return undefined
    let isWaiting = true
    void Promise.allSettled(panel.getAnimations().map(({ finished }) => finished)).then(() => isWaiting && tellClosed())
    return () => {
      isWaiting = false
    }
  }, [panelRef, isClosing])
}

import { useEffect, useEffectEvent } from 'react'

const holders = new Set<() => boolean>()

/**
 * Runs when the window is about to close or the page to be loaded anew, and before the canvas stores its last edits. Answering true keeps
 * the window open. It shows no question of the browser, so whoever holds it tells why.
 */
export function useBeforeLeaving(leave: () => boolean): void {
  const handle = useEffectEvent(leave)
  useEffect(() => {
    const holder = () => handle()
    const listener = (event: Event) => {
      if (handle()) event.preventDefault()
    }
    holders.add(holder)
    addEventListener('beforeunload', listener, { capture: true })
    return () => {
      holders.delete(holder)
      removeEventListener('beforeunload', listener, { capture: true })
    }
  }, [])
}

/** For what ends the program without closing the window first. False when somebody keeps it open. */
export function mayLeave(): boolean {
  return !Array.from(holders, (isHeld) => isHeld()).includes(true)
}

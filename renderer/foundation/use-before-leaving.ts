import { useEffect, useEffectEvent } from 'react'

/**
 * Runs when the window is about to close or the page to be loaded anew, and before the canvas stores its last edits. Answering true keeps
 * the window open. It shows no question of the browser, so whoever holds it tells why.
 */
export function useBeforeLeaving(leave: () => boolean): void {
  const handle = useEffectEvent((event: Event) => {
    if (leave()) event.preventDefault()
  })
  useEffect(() => {
    const listener = (event: Event) => handle(event)
    addEventListener('beforeunload', listener, { capture: true })
    return () => removeEventListener('beforeunload', listener, { capture: true })
  }, [])
}

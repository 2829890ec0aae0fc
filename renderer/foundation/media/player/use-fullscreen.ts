/*
 * Reads the full-screen state from the document and keeps no copy, so leaving with Escape is
 * noticed too.
 */
import { type RefObject, useSyncExternalStore } from 'react'

/** Lets an element fill the screen. */
export function useFullscreen(root: RefObject<HTMLElement | null>) {
  const isFullscreen = useSyncExternalStore(followFullscreen, () => root.current !== null && document.fullscreenElement === root.current)
  function toggleFullscreen() {
    const change = isFullscreen ? document.exitFullscreen() : root.current?.requestFullscreen()
    // The browser may refuse the request; the state then stays as it is and no unhandled rejection
    // is left.
    change?.catch(() => {})
  }
  return { isFullscreen, toggleFullscreen }
}

function followFullscreen(onChange: () => void): () => void {
  document.addEventListener('fullscreenchange', onChange)
  return () => document.removeEventListener('fullscreenchange', onChange)
}

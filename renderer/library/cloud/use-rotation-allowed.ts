/*
 * Tells React whether the page is visible and reduced motion is not asked for, and renders again
 * when either changes.
 */
import { useSyncExternalStore } from 'react'

const reducedMotion = window.matchMedia('(prefers-reduced-motion: reduce)')

/** Whether anything may move by itself: somebody is looking, and doesn't mind. */
export function useRotationAllowed(): boolean {
  // The snapshot is a plain boolean, so an event that leaves the result as it was causes no
  // render.
  return useSyncExternalStore(subscribe, () => document.visibilityState === 'visible' && !reducedMotion.matches)
}

function subscribe(listener: () => void): () => void {
  document.addEventListener('visibilitychange', listener)
  reducedMotion.addEventListener('change', listener)
  return () => {
    document.removeEventListener('visibilitychange', listener)
    reducedMotion.removeEventListener('change', listener)
  }
}

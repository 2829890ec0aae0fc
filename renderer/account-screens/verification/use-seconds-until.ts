import { useSyncExternalStore } from 'react'

function everyTick(onTick: () => void) {
  const timer = setInterval(onTick, 250)
  return () => clearInterval(timer)
}

/** Rounded up, and 0 for a time that has passed. */
export function useSecondsUntil(time: number): number {
  return useSyncExternalStore(everyTick, () => Math.max(0, Math.ceil((time - Date.now()) / 1000)))
}

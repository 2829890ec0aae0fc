import { useSyncExternalStore, useLayoutEffect } from 'react'

const covers = new Set<object>()
const listeners = new Set<() => void>()

/** Whether a surface covers the whole window, so that what moves behind it can rest. */
export const useIsWindowCovered = () => useSyncExternalStore(subscribe, () => covers.size > 0)

/** Lies in a surface that covers the whole window, or stands for one that is being loaded, and tells so for as long as it is there. */
export function WindowCover() {
  useLayoutEffect(() => {
    const cover = {}
    covers.add(cover)
    tell()
    return () => {
      covers.delete(cover)
      tell()
    }
  }, [])
  return null
}

function subscribe(listener: () => void) {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

const tell = () => listeners.forEach((listener) => listener())

import { type RefObject, useLayoutEffect, useRef } from 'react'

/** Lets what lives longer than a render read the newest value. */
export function useLatest<T>(value: T): RefObject<T> {
  const latest = useRef(value)
  useLayoutEffect(() => {
    latest.current = value
  })
  return latest
}

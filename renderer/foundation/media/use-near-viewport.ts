import { type RefObject, useEffect, useState } from 'react'

const MARGIN = '240px'

const listeners = new WeakMap<Element, (isNear: boolean) => void>()
let observer: IntersectionObserver | undefined

/**
 * Whether the element is on the screen or soon will be. A caller that knows this by itself says so with `viewportManaged`.
 * `isCached` counts until the element has been looked at.
 */
export function useNearViewport(element: RefObject<Element | null>, active: boolean, viewportManaged: boolean, isCached: boolean): boolean {
  const [isNear, setIsNear] = useState<boolean>()
  const isObserved = active && !viewportManaged
  useEffect(() => {
    if (isObserved && element.current) return observe(element.current, setIsNear)
  }, [element, isObserved])
  return active && (viewportManaged || (isNear ?? isCached))
}

/** One observer for thousands of elements, inside lists that scroll by themselves too. */
function observe(element: Element, listener: (isNear: boolean) => void): () => void {
  observer ??= new IntersectionObserver(
    (changes) => {
      for (const { target, isIntersecting } of changes) listeners.get(target)?.(isIntersecting)
    },
    { rootMargin: MARGIN, scrollMargin: MARGIN },
  )
  listeners.set(element, listener)
  observer.observe(element)
  return () => {
    listeners.delete(element)
    observer?.unobserve(element)
  }
}

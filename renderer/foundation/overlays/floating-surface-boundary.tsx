import { createContext, type ReactNode, type Ref, type RefCallback, useContext, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { FloatingSurfaceBoundaryRegistry, type FloatingSurfaceRole } from './floating-surface-boundary-registry'
import { mergeRefs } from './merge-refs'

export interface FloatingSurfaceBoundary {
  contains(target: EventTarget | null | undefined): boolean
  /** Answers what unregisters the element. */
  register(element: Element, role: FloatingSurfaceRole): () => void
}

interface BoundaryCallbacks {
  onBoundaryEnter?: (() => void) | undefined
  onBoundaryLeave?: (() => void) | undefined
  onTriggerEnter?: (() => void) | undefined
}

interface FloatingSurfaceBoundaryProviderProps extends BoundaryCallbacks {
  children: ReactNode
  /** The pointer leaving counts as leaving even while something inside has the focus. */
  dismissOnPointerLeaveWithFocus?: boolean
}

const FloatingSurfaceBoundaryContext = createContext<FloatingSurfaceBoundary | null>(null)

export const useFloatingSurfaceBoundary = () => useContext(FloatingSurfaceBoundaryContext)

/** Tells when pointer and focus enter and leave a surface together with its trigger and everything opened from inside it. */
export function FloatingSurfaceBoundaryProvider({
  children,
  dismissOnPointerLeaveWithFocus = false,
  onBoundaryEnter,
  onBoundaryLeave,
  onTriggerEnter,
}: FloatingSurfaceBoundaryProviderProps) {
  const outer = useFloatingSurfaceBoundary()
  const [registry] = useState(() => new FloatingSurfaceBoundaryRegistry())
  const pointerInside = useRef(false)
  const callbacks = useRef<BoundaryCallbacks>({})
  useLayoutEffect(() => {
    callbacks.current = { onBoundaryEnter, onBoundaryLeave, onTriggerEnter }
  })

  const boundary = useMemo<FloatingSurfaceBoundary>(() => {
    let inside: AbortController | undefined
    function enter() {
      pointerInside.current = true
      callbacks.current.onBoundaryEnter?.()
      if (inside) return
      inside = new AbortController()
      // What goes while the pointer is on it, such as a list whose option was chosen, never tells that the pointer has left.
      const notice = ({ target }: PointerEvent) => !registry.contains(target) && leave()
      document.addEventListener('pointerover', notice, { capture: true, signal: inside.signal })
    }
    function stopWatching() {
      inside?.abort()
      inside = undefined
    }
    function leave() {
      pointerInside.current = false
      stopWatching()
      const focused = document.activeElement
      if (dismissOnPointerLeaveWithFocus || !registry.contains(focused) || registry.containsTrigger(focused)) {
        callbacks.current.onBoundaryLeave?.()
      }
    }

    function follow(element: Element) {
      const listeners = new AbortController()
      const listen = <Type extends keyof HTMLElementEventMap>(type: Type, listener: (event: HTMLElementEventMap[Type]) => void) =>
        element.addEventListener(type, listener as EventListener, { signal: listeners.signal })
      // A closing dialog can lay a trigger bare under a resting pointer, so it is entered only when the pointer does something.
      let hasArrived = false
      function enterTrigger() {
        if (hasArrived && registry.isTrigger(element)) callbacks.current.onTriggerEnter?.()
        hasArrived = false
      }
      listen('pointermove', enterTrigger)
      listen('pointerdown', enterTrigger)
      listen('pointerenter', (event) => {
        hasArrived = event.pointerType !== 'touch'
        if (hasArrived) enter()
      })
      listen('pointerleave', (event) => {
        // A finger leaves with every tap; only a pointer that hovers can wander off.
        if (event.pointerType !== 'touch' && !registry.contains(event.relatedTarget)) leave()
      })
      listen('focusin', () => {
        // A window that comes back gives the focus again, which must not hold what the pointer has left.
        if (!dismissOnPointerLeaveWithFocus || pointerInside.current) callbacks.current.onBoundaryEnter?.()
      })
      listen('focusout', (event) => {
        if (!registry.contains(event.relatedTarget) && !pointerInside.current) callbacks.current.onBoundaryLeave?.()
      })
      return () => listeners.abort()
    }

    const following = new Map<Element, () => void>()
    return {
      contains: (target) => registry.contains(target),
      register(element, role) {
        if (!following.has(element)) following.set(element, follow(element))
        const unregisterHere = registry.register(element, role)
        const unregisterOutside = outer?.register(element, 'portal')
        return () => {
          unregisterHere()
          unregisterOutside?.()
          if (registry.has(element)) return
          following.get(element)?.()
          following.delete(element)
          if (following.size === 0) stopWatching()
        }
      },
    }
  }, [dismissOnPointerLeaveWithFocus, outer, registry])

  return <FloatingSurfaceBoundaryContext value={boundary}>{children}</FloatingSurfaceBoundaryContext>
}

/** A reference that also makes its element known to the boundary around it. */
export function useFloatingSurfaceBoundaryRef<T extends Element>(
  forwardedRef: Ref<T> | undefined,
  role: FloatingSurfaceRole,
): RefCallback<T> {
  const boundary = useFloatingSurfaceBoundary()
  return useMemo(
    () => mergeRefs<T>(forwardedRef, (element) => (element ? boundary?.register(element, role) : undefined)),
    [boundary, forwardedRef, role],
  )
}

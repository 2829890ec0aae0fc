/*
 * Keeps the open state of an overlay, controlled or not, and reports it to the registry of its
 * group. A change requested by the primitive or by a rival goes through `changeOpen`, which
 * updates the registry first, then the own state and the caller. An effect registers overlays that
 * are open by other means.
 */
import { useCallback, useEffect, useId, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { switchableOverlayRegistry } from './switchable-overlay-registry'

interface SwitchableOverlayProps {
  /** Overlays of one group close each other. Without a group an overlay stands for itself. */
  group?: string | undefined
  open?: boolean | undefined
  defaultOpen?: boolean | undefined
  onOpenChange?: ((open: boolean) => void) | undefined
}

export function useSwitchableOverlay({ group, open, defaultOpen = false, onOpenChange }: SwitchableOverlayProps) {
  const id = useId()
  const [ownOpen, setOwnOpen] = useState(defaultOpen)
  const resolvedOpen = open ?? ownOpen
  const triggerRef = useRef<HTMLElement>(null)
  const contentRef = useRef<HTMLElement>(null)
  /** True while the overlay closes in favour of another one, which then keeps the focus. */
  const preventCloseAutoFocusRef = useRef(false)
  // Holds the latest handler, so that `onOpenChange` and the registration keep their identity
  // while props change.
  const changeOpen = useRef((_next: boolean) => {})

  const registration = useMemo(
    () =>
      group === undefined
        ? undefined
        : {
            group,
            id,
            getContent: () => contentRef.current,
            getTrigger: () => triggerRef.current,
            requestCloseForSwitch() {
              // Set before closing, so that the content finds it when it decides about the focus.
              preventCloseAutoFocusRef.current = true
              changeOpen.current(false)
            },
          },
    [group, id],
  )

  useLayoutEffect(() => {
    changeOpen.current = (next) => {
      // Without this reset, an ordinary close after a switch would not return the focus either.
      if (next) preventCloseAutoFocusRef.current = false
      if (next && registration) switchableOverlayRegistry.activate(registration)
      else switchableOverlayRegistry.deactivate(id)
      if (open === undefined) setOwnOpen(next)
      onOpenChange?.(next)
    }
  })

  // Covers an overlay opened through `open` or `defaultOpen`, which never passed `changeOpen`. The
  // cleanup takes it out when it closes, unmounts or changes its group.
  useEffect(() => {
    if (!registration || !resolvedOpen) return
    switchableOverlayRegistry.activate(registration)
    return () => switchableOverlayRegistry.deactivate(id)
  }, [registration, resolvedOpen, id])

  return {
    open: resolvedOpen,
    onOpenChange: useCallback((next: boolean) => changeOpen.current(next), []),
    triggerRef,
    contentRef,
    preventCloseAutoFocusRef,
  }
}

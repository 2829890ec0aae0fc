import { type MouseEvent, type PointerEvent, useRef, useState } from 'react'
import { useHoverDisclosure } from './use-hover-disclosure'

interface HoverSurfaceProps {
  open?: boolean | undefined
  defaultOpen?: boolean | undefined
  onOpenChange?: ((open: boolean) => void) | undefined
  disabled?: boolean
  openOn: 'click' | 'hover' | 'hover-preview'
}

/** The open state of a panel or menu that opens on a press, and on request also when the pointer rests on its trigger. */
export function useHoverSurface({ open, defaultOpen = false, onOpenChange, disabled = false, openOn }: HoverSurfaceProps) {
  const [ownOpen, setOwnOpen] = useState(defaultOpen)
  const resolvedOpen = !disabled && (open ?? ownOpen)
  const openedFromHoverRef = useRef(false)
  const pressedWith = useRef('')

  function change(next: boolean) {
    if (next && disabled) return
    if (open === undefined) setOwnOpen(next)
    onOpenChange?.(next)
  }

  const hover = useHoverDisclosure({
    enabled: openOn !== 'click' && !disabled,
    open: resolvedOpen,
    onOpen() {
      openedFromHoverRef.current = true
      change(true)
    },
  })

  return {
    open: resolvedOpen,
    openedFromHoverRef,
    close: () => change(false),
    /** For the primitive: a press on the trigger, the keyboard, Escape or a press outside. */
    requestOpenChange: (next: boolean) => {
      hover.cancelOpen()
      hover.cancelClose()
      if (next) openedFromHoverRef.current = false
      change(next)
    },
    boundaryProps: {
      dismissOnPointerLeaveWithFocus: openOn === 'hover',
      onTriggerEnter: hover.scheduleOpen,
      onBoundaryEnter: hover.cancelClose,
      onBoundaryLeave: () => hover.scheduleClose(() => change(false)),
    },
    /** Answers whether the press is a mouse's on a hover surface, where it decides nothing. */
    pressTrigger(event: PointerEvent): boolean {
      pressedWith.current = event.pointerType
      hover.cancelClose()
      const idle = openOn === 'hover' && event.pointerType === 'mouse' && event.button === 0
      if (!idle) hover.cancelOpen()
      return idle
    },
    clickTrigger(event: MouseEvent) {
      // A click count of 0 is a press of Enter or Space.
      if (openOn === 'hover' && pressedWith.current === 'mouse' && event.detail > 0) event.preventDefault()
    },
  }
}

export type HoverSurface = ReturnType<typeof useHoverSurface>

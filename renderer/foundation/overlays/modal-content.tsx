import { Dialog as Primitive } from 'radix-ui'
import type { ComponentProps, CSSProperties } from 'react'
import { isImageFullscreenOverlayOpen } from './image-fullscreen'
import { useFocusReturn } from './use-focus-return'

export interface ModalContentProps extends ComponentProps<typeof Primitive.Content> {
  /** When false, neither a press outside nor Escape closes the surface. */
  closeOnInteractOutside?: boolean
  /** For Escape alone. */
  closeOnEscape?: boolean
  showCloseButton?: boolean
  showOverlay?: boolean
  overlayClassName?: string
  overlayStyle?: CSSProperties
  portalContainer?: HTMLElement | null | undefined
}

type PanelProps = ComponentProps<typeof Primitive.Content> & Pick<ModalContentProps, 'closeOnInteractOutside' | 'closeOnEscape'>

/** The panel of a dialog or drawer, with the rules for closing it. What nobody cancels closes it. */
export function ModalContent({
  closeOnInteractOutside = true,
  closeOnEscape = closeOnInteractOutside,
  onEscapeKeyDown,
  onInteractOutside,
  ...props
}: PanelProps) {
  function guardClose<E extends Event>(event: E, closes: boolean, callerHandler: ((event: E) => void) | undefined) {
    if (isImageFullscreenOverlayOpen()) {
      event.preventDefault()
      event.stopPropagation()
      return
    }
    if (!closes) event.preventDefault()
    callerHandler?.(event)
  }
  const focus = useFocusReturn(props)
  return (
    <Primitive.Content
      {...props}
      {...focus}
      onEscapeKeyDown={(event) => guardClose(event, closeOnEscape, onEscapeKeyDown)}
      onInteractOutside={(event) => {
        if (isOnNotice(event.detail.originalEvent.target)) event.preventDefault()
        else guardClose(event, closeOnInteractOutside, onInteractOutside)
      }}
    />
  )
}

/** Notices lie above everything; answering one says nothing about the dialog below. */
const isOnNotice = (target: EventTarget | null) => target instanceof Element && target.closest('[data-sonner-toaster]') !== null

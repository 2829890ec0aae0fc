import type { Dialog as Primitive } from 'radix-ui'
import type { ComponentProps, CSSProperties } from 'react'

export interface ModalContentProps extends ComponentProps<typeof Primitive.Content> {
  /** When false, neither a press outside nor Escape closes the surface. */
  closeOnInteractOutside?: boolean
  showCloseButton?: boolean
  showOverlay?: boolean
  overlayClassName?: string
  overlayStyle?: CSSProperties
  portalContainer?: HTMLElement | null | undefined
}

/*
 * Builds a drawer from Radix dialog primitives and the app's own modal pieces. DrawerContent does
 * the assembly: it portals an optional overlay together with a ModalContent and sets a close
 * button after the caller's children. The remaining parts are thin wrappers that hold no state.
 * Where a wrapper sets a class, the caller's props are spread after data-slot but before
 * className, so a caller can replace the slot name yet merely adds to the classes.
 */
import { X } from 'lucide-react'
import { Dialog as Primitive } from 'radix-ui'
import type { ComponentProps } from 'react'
import { Button } from '../controls/button'
import { classNames } from '../controls/class-names'
import { Dialog } from './dialog'
import './modal.css'
import { ModalContent, type ModalContentProps } from './modal-content'
import { useModalPortalLayerStyles } from './portal-layer'

export const Drawer = Dialog

export const DrawerPortal = Primitive.Portal

export function DrawerOverlay({ className, ...props }: ComponentProps<typeof Primitive.Overlay>) {
  return <Primitive.Overlay data-slot="drawer-overlay" {...props} className={classNames('modal-overlay', className)} />
}

export interface DrawerContentProps extends ModalContentProps {
  /**
   * Used twice on the close button, as its aria-label and as its screen reader text. It is
   * required even when showCloseButton is false, although nothing shows it then.
   */
  closeLabel: string
}

/**
 * showCloseButton and showOverlay are taken out of the props here, so ModalContent never receives
 * them and the close button is drawn by the drawer itself.
 */
export function DrawerContent({
  closeLabel,
  showCloseButton = true,
  showOverlay = true,
  overlayClassName,
  overlayStyle,
  portalContainer,
  style,
  className,
  children,
  ...props
}: DrawerContentProps) {
  // The layer's styles are spread after the caller's, on the overlay and the content alike, so a
  // property set by both takes the layer's value.
  const layer = useModalPortalLayerStyles()
  return (
    <DrawerPortal container={portalContainer}>
      {showOverlay && <DrawerOverlay className={overlayClassName} style={{ ...overlayStyle, ...layer.overlayStyle }} />}
      <ModalContent
        data-slot="drawer-content"
        {...props}
        className={classNames('drawer', className)}
        style={{ ...style, ...layer.contentStyle }}
      >
        {children}
        {showCloseButton && (
          <DrawerClose asChild>
            <Button variant="ghost" size="icon" aria-label={closeLabel} className="drawer-close">
              <X />
              <span className="sr-only">{closeLabel}</span>
            </Button>
          </DrawerClose>
        )}
      </ModalContent>
    </DrawerPortal>
  )
}

export function DrawerClose(props: ComponentProps<typeof Primitive.Close>) {
  // DrawerContent uses this with asChild, which puts the closing behaviour on its Button instead
  // of nesting one button in another.
  return <Primitive.Close data-slot="drawer-close" {...props} />
}

export function DrawerHeader({ className, ...props }: ComponentProps<'div'>) {
  return <div data-slot="drawer-header" {...props} className={classNames('drawer-header', className)} />
}

export function DrawerBody({ className, ...props }: ComponentProps<'div'>) {
  return <div data-slot="drawer-body" {...props} className={classNames('drawer-body', className)} />
}

export function DrawerFooter({ className, ...props }: ComponentProps<'div'>) {
  return <div data-slot="drawer-footer" {...props} className={classNames('drawer-footer', className)} />
}

export function DrawerTitle({ className, ...props }: ComponentProps<typeof Primitive.Title>) {
  return <Primitive.Title data-slot="drawer-title" {...props} className={classNames('drawer-title', className)} />
}

export function DrawerDescription({ className, ...props }: ComponentProps<typeof Primitive.Description>) {
  return <Primitive.Description data-slot="drawer-description" {...props} className={classNames('drawer-description', className)} />
}

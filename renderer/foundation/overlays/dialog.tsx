/*
 * Builds the app's dialogs on the Radix dialog. The root resolves whether it is open and tells the
 * layer provider, whose styles the content then puts on its overlay and its surface. The
 * full-window form is the same content with two ways of closing switched off and a cover added.
 * The remaining parts mostly add class names.
 */
import { X } from 'lucide-react'
import { Dialog as Primitive } from 'radix-ui'
import type { ComponentProps } from 'react'
import { Button } from '../controls/button'
import { classNames } from '../controls/class-names'
import { useI18n } from '../texts/i18n'
import './modal.css'
import { ModalContent, type ModalContentProps } from './modal-content'
import { ModalPortalLayerProvider, useModalPortalLayerStyles } from './portal-layer'
import { useModalRootOpenState } from './use-modal-root-open-state'
import { WindowCover } from './window-cover'

/**
 * Open may come from the caller or be kept by Radix. The hook works it out from the same props, so
 * the layer provider is right in both cases. Its handler replaces the caller's, which it got with
 * those props.
 */
export function Dialog({ children, ...props }: ComponentProps<typeof Primitive.Root>) {
  const { resolvedOpen, handleOpenChange } = useModalRootOpenState(props)
  return (
    <Primitive.Root {...props} onOpenChange={handleOpenChange}>
      <ModalPortalLayerProvider open={resolvedOpen}>{children}</ModalPortalLayerProvider>
    </Primitive.Root>
  )
}

/**
 * The layer's styles are spread last, so a caller's style cannot change the stacking they set. The
 * close button comes after the children, so Tab reaches it behind the dialog's own controls.
 */
export function DialogContent({
  showCloseButton = true,
  showOverlay = true,
  overlayClassName,
  overlayStyle,
  portalContainer,
  style,
  className,
  children,
  ...props
}: ModalContentProps) {
  const layer = useModalPortalLayerStyles()
  return (
    <Primitive.Portal container={portalContainer}>
      {showOverlay && (
        <Primitive.Overlay className={classNames('modal-overlay', overlayClassName)} style={{ ...overlayStyle, ...layer.overlayStyle }} />
      )}
      <ModalContent
        data-slot="dialog-content"
        {...props}
        className={classNames('dialog dialog-animated', className)}
        style={{ ...style, ...layer.contentStyle }}
      >
        {children}
        {showCloseButton && <DialogCloseButton />}
      </ModalContent>
    </Primitive.Portal>
  )
}

function DialogCloseButton() {
  const label = useI18n().t('common.actions.close')
  // With asChild the closing goes onto the app's button, so no button is nested in another.
  return (
    <Primitive.Close asChild>
      <Button variant="ghost" size="icon" aria-label={label} className="dialog-close">
        <X />
        <span className="sr-only">{label}</span>
      </Button>
    </Primitive.Close>
  )
}

/** Covers the whole window. Only the caller's own controls close it. */
export function FullscreenDialogContent({ className, style, children, ...props }: ModalContentProps) {
  // The two switches follow the spread, so they hold even when a caller passes showCloseButton as
  // true. The overlay and the portal container remain the caller's choice.
  return (
    <DialogContent
      {...props}
      closeOnInteractOutside={false}
      showCloseButton={false}
      className={classNames('dialog-fullscreen', className)}
      style={style}
    >
      {children}
      <WindowCover />
    </DialogContent>
  )
}

export const DialogTrigger = Primitive.Trigger

export function DialogClose(props: ComponentProps<typeof Primitive.Close>) {
  return <Primitive.Close data-slot="dialog-close" {...props} />
}

export function DialogHeader({ className, ...props }: ComponentProps<'div'>) {
  return <div {...props} className={classNames('dialog-header', className)} />
}

export function DialogFooter({ className, ...props }: ComponentProps<'div'>) {
  return <div {...props} className={classNames('dialog-footer', className)} />
}

/**
 * Radix names the dialog after this title for screen readers, which is also how a lookup by role
 * and name finds it.
 */
export function DialogTitle({ className, ...props }: ComponentProps<typeof Primitive.Title>) {
  return <Primitive.Title {...props} className={classNames('dialog-title', className)} />
}

export function DialogDescription({ className, ...props }: ComponentProps<typeof Primitive.Description>) {
  return <Primitive.Description {...props} className={classNames('dialog-description', className)} />
}

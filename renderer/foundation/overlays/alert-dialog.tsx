/*
 * Gives the Radix alert dialog the app's look, its place in the stack of layers and its own rule
 * for the first focus. The root resolves whether it is open and tells the layer provider, from
 * which the surface takes the styles of overlay and content. When it opens, the focus hook has its
 * turn first, and then the least harmful button gets the focus.
 */
import { AlertDialog as Primitive } from 'radix-ui'
import type { ComponentProps } from 'react'
import { type ButtonLook, buttonVariants } from '../controls/button'
import { classNames } from '../controls/class-names'
import './modal.css'
import { ModalPortalLayerProvider, OnceOpened, useModalPortalLayerStyles } from './portal-layer'
import { useFocusReturn } from './use-focus-return'
import { useModalRootOpenState } from './use-modal-root-open-state'

export function AlertDialog({ children, ...props }: ComponentProps<typeof Primitive.Root>) {
  // The hook receives the caller's onOpenChange with the props. Its own handler must follow the
  // spread below, since it takes that one's place.
  const { resolvedOpen, handleOpenChange } = useModalRootOpenState(props)
  return (
    <Primitive.Root {...props} onOpenChange={handleOpenChange}>
      <ModalPortalLayerProvider open={resolvedOpen}>{children}</ModalPortalLayerProvider>
    </Primitive.Root>
  )
}

export const AlertDialogTrigger = Primitive.Trigger

/**
 * Surface is a component of its own so that its hooks run only where OnceOpened renders its
 * children.
 */
export function AlertDialogContent(props: ComponentProps<typeof Primitive.Content>) {
  return (
    <OnceOpened>
      <Surface {...props} />
    </OnceOpened>
  )
}

function Surface({ className, style, ...props }: ComponentProps<typeof Primitive.Content>) {
  const layer = useModalPortalLayerStyles()
  const focus = useFocusReturn(props)
  return (
    <Primitive.Portal>
      <Primitive.Overlay className="modal-overlay" style={layer.overlayStyle} />
      <Primitive.Content
        data-slot="alert-dialog-content"
        {...props}
        {...focus}
        onOpenAutoFocus={(event) => {
          // The hook can prevent the default to keep the focus where it wants it. This prop must
          // stay behind the spread of focus, which would otherwise replace it.
          focus.onOpenAutoFocus(event)
          if (!event.defaultPrevented) focusSafestAnswer(event)
        }}
        className={classNames('dialog dialog-confirmation', className)}
        style={{ ...style, ...layer.contentStyle }}
      />
    </Primitive.Portal>
  )
}

/** Cancel where there is one. Without any focus in the dialog, Enter would still press what lies behind it. */
function focusSafestAnswer(event: Event) {
  // Keeps Radix from choosing a focus of its own after this handler.
  event.preventDefault()
  const dialog = event.currentTarget as HTMLElement
  // An enabled Cancel wins wherever it stands. If it is disabled or missing, the first enabled
  // button is taken, such as a lone "Got it", and without any button the dialog itself.
  const answer = dialog.querySelector<HTMLElement>('[data-slot="alert-dialog-cancel"]:enabled') ?? dialog.querySelector('button:enabled')
  const target = answer ?? dialog
  target.focus({ preventScroll: true })
}

type AnswerLook = Pick<ButtonLook, 'variant' | 'size'>

export function AlertDialogCancel({
  variant = 'secondary',
  size = 'md',
  className,
  ...props
}: ComponentProps<typeof Primitive.Cancel> & AnswerLook) {
  // The focus rule above finds Cancel by this data-slot. It stands before the props, so a caller
  // that passes another one loses that preference.
  return <Primitive.Cancel data-slot="alert-dialog-cancel" {...props} className={buttonVariants({ variant, size, className })} />
}

export function AlertDialogAction({
  variant = 'danger',
  size = 'md',
  className,
  ...props
}: ComponentProps<typeof Primitive.Action> & AnswerLook) {
  return <Primitive.Action data-slot="alert-dialog-action" {...props} className={buttonVariants({ variant, size, className })} />
}

export function AlertDialogTitle({ className, ...props }: ComponentProps<typeof Primitive.Title>) {
  return <Primitive.Title {...props} className={classNames('dialog-title', className)} />
}

export function AlertDialogDescription({ className, ...props }: ComponentProps<typeof Primitive.Description>) {
  return <Primitive.Description {...props} className={classNames('dialog-description', className)} />
}

export { DialogFooter as AlertDialogFooter, DialogHeader as AlertDialogHeader } from './dialog'

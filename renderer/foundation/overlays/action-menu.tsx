/*
 * Builds a dropdown menu that opens by click or by hover. The root makes one hover state and
 * shares it through a context: the trigger reports presses and clicks to it, and the content asks
 * it whether hovering opened the menu. Trigger and content also register with a common boundary,
 * which tells whether a press still belongs to the menu.
 */
import { type ComponentProps, createContext, useContext } from 'react'
import { classNames } from '../controls/class-names'
import { DropdownMenu, DropdownMenuContent, type DropdownMenuContentProps, DropdownMenuItem, DropdownMenuTrigger } from './dropdown-menu'
import { FloatingSurfaceBoundaryProvider, useFloatingSurfaceBoundary, useFloatingSurfaceBoundaryRef } from './floating-surface-boundary'
import type { MenuItemProps } from './menu-items'
import { type HoverSurface, useHoverSurface } from './use-hover-surface'

const ActionMenuContext = createContext<HoverSurface | null>(null)

function useActionMenu(): HoverSurface {
  const menu = useContext(ActionMenuContext)
  if (!menu) throw new Error('ActionMenu compound components must be rendered inside <ActionMenu>.')
  return menu
}

export interface ActionMenuProps extends ComponentProps<typeof DropdownMenu> {
  openOn?: 'click' | 'hover'
}

/**
 * Unless the caller sets modal, it follows openOn: 'click' gives a modal menu, 'hover' one that
 * leaves the page usable. The menu below is controlled by the hook's state, even where the caller
 * passes no open.
 */
export function ActionMenu({
  open,
  defaultOpen,
  onOpenChange,
  openOn = 'click',
  modal = openOn === 'click',
  children,
  ...props
}: ActionMenuProps) {
  const menu = useHoverSurface({ open, defaultOpen, onOpenChange, openOn })
  return (
    <ActionMenuContext value={menu}>
      <FloatingSurfaceBoundaryProvider {...menu.boundaryProps}>
        <DropdownMenu {...props} modal={modal} open={menu.open} onOpenChange={menu.requestOpenChange}>
          {children}
        </DropdownMenu>
      </FloatingSurfaceBoundaryProvider>
    </ActionMenuContext>
  )
}

export function ActionMenuTrigger({ onClick, onPointerDown, ref, ...props }: ComponentProps<typeof DropdownMenuTrigger>) {
  const menu = useActionMenu()
  return (
    <DropdownMenuTrigger
      {...props}
      ref={useFloatingSurfaceBoundaryRef(ref, 'trigger')}
      onPointerDown={(event) => {
        onPointerDown?.(event)
        // True means that the press has been dealt with. Preventing the default then keeps the
        // menu primitive from toggling on the same press.
        if (!event.defaultPrevented && menu.pressTrigger(event)) event.preventDefault()
      }}
      onClick={(event) => {
        onClick?.(event)
        if (!event.defaultPrevented) menu.clickTrigger(event)
      }}
    />
  )
}

export interface ActionMenuContentProps extends DropdownMenuContentProps {
  onOpenAutoFocus?: (event: Event) => void
}

export function ActionMenuContent({
  onCloseAutoFocus,
  onInteractOutside,
  onOpenAutoFocus,
  className,
  ref,
  ...props
}: ActionMenuContentProps) {
  const menu = useActionMenu()
  const boundary = useFloatingSurfaceBoundary()
  function leaveFocus(event: Event) {
    // After a hover the menu neither takes the focus on opening nor moves it on closing. The ref
    // is read when the event comes, so it tells how the menu was last opened.
    if (menu.openedFromHoverRef.current) event.preventDefault()
  }
  const focusProps = {
    onOpenAutoFocus(event: Event) {
      onOpenAutoFocus?.(event)
      leaveFocus(event)
    },
  }
  return (
    <DropdownMenuContent
      {...props}
      // The menu primitive hands this on, though its types leave it out.
      {...(focusProps as object)}
      ref={useFloatingSurfaceBoundaryRef(ref, 'content')}
      className={classNames('flex flex-col', className)}
      onCloseAutoFocus={(event) => {
        onCloseAutoFocus?.(event)
        leaveFocus(event)
      }}
      onInteractOutside={(event) => {
        onInteractOutside?.(event)
        // To the content, a press on the trigger is a press outside. It lies within the boundary,
        // though, so it must not close the menu here.
        if (!event.defaultPrevented && boundary?.contains(event.detail.originalEvent.target)) event.preventDefault()
      }}
    />
  )
}

export interface ActionMenuItemProps extends MenuItemProps {
  /** Marks the current choice. */
  selected?: boolean
}

export function ActionMenuItem({ selected, ...props }: ActionMenuItemProps) {
  // Undefined leaves the attribute out, while false would be written as "false" and still match a
  // plain [data-selected] selector.
  return <DropdownMenuItem data-selected={selected || undefined} {...props} />
}

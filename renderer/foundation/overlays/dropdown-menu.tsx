/*
 * Wraps Radix's dropdown menu with the app's menu styling and ties its content to the surrounding
 * floating surface. The root, trigger and sub parts are Radix's own, and the items come from a
 * shared factory. Menu and submenu are portalled, so each registers its element with the nearest
 * boundary; otherwise a pointer moving onto the menu would count as having left the surface that
 * opened it.
 */
import { DropdownMenu as Primitive } from 'radix-ui'
import type { ComponentProps } from 'react'
import { classNames } from '../controls/class-names'
import { useFloatingSurfaceBoundaryRef } from './floating-surface-boundary'
import './surface.css'
import './menu.css'
import { leaveMovedFocus } from './leave-moved-focus'
import { createMenuItems } from './menu-items'
import { usePortalContentLayerStyle } from './portal-layer'

export const DropdownMenu = Primitive.Root
export const DropdownMenuTrigger = Primitive.Trigger
export const DropdownMenuSub = Primitive.Sub

const items = createMenuItems(Primitive, 'dropdown-menu')
export const DropdownMenuItem = items.Item
export const DropdownMenuSubTrigger = items.SubTrigger
export const DropdownMenuCheckboxItem = items.CheckboxItem
export const DropdownMenuLabel = items.Label
export const DropdownMenuSeparator = items.Separator

export interface DropdownMenuContentProps extends ComponentProps<typeof Primitive.Content> {
  container?: HTMLElement | null | undefined
}

/**
 * sideOffset is taken out and set after the spread, so leaving it undefined still gives 8, whereas
 * collisionPadding can be overridden through the props.
 */
export function DropdownMenuContent({
  container,
  sideOffset = 8,
  onCloseAutoFocus,
  style,
  className,
  ref,
  ...props
}: DropdownMenuContentProps) {
  const layerStyle = usePortalContentLayerStyle()
  return (
    <Primitive.Portal container={container}>
      <Primitive.Content
        data-slot="dropdown-menu-content"
        collisionPadding={8}
        {...props}
        ref={useFloatingSurfaceBoundaryRef(ref, 'portal')}
        sideOffset={sideOffset}
        className={classNames('menu-surface', className)}
        style={{ ...style, ...layerStyle }}
        onCloseAutoFocus={(event) => {
          // The caller's handler runs first, so leaveMovedFocus gets the event with whatever the
          // caller has already done to it.
          onCloseAutoFocus?.(event)
          leaveMovedFocus(event)
        }}
      />
    </Primitive.Portal>
  )
}

/**
 * Here both offsets stand before the spread, so they are plain defaults that a caller's props
 * replace.
 */
export function DropdownMenuSubContent({ style, className, ref, ...props }: ComponentProps<typeof Primitive.SubContent>) {
  const layerStyle = usePortalContentLayerStyle()
  return (
    <Primitive.Portal>
      <Primitive.SubContent
        data-slot="dropdown-menu-sub-content"
        sideOffset={12}
        alignOffset={-6}
        collisionPadding={8}
        {...props}
        ref={useFloatingSurfaceBoundaryRef(ref, 'portal')}
        className={classNames('menu-surface', className)}
        style={{ ...style, ...layerStyle }}
      />
    </Primitive.Portal>
  )
}

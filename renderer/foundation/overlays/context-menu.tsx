/*
 * Gives the Radix context menu the app's look and its place among the open layers. Root, trigger
 * and groups pass through unchanged, while the items come from a factory that is handed the
 * primitive and a name prefix. Menu and sub-menu render in portals and take their layer style from
 * the same hook.
 */
import { ContextMenu as Primitive } from 'radix-ui'
import type { ComponentProps } from 'react'
import { Button, type ButtonProps } from '../controls/button'
import { classNames } from '../controls/class-names'
import { ShortcutKeys, type ShortcutKeysProps } from '../controls/shortcut-keys'
import './surface.css'
import './menu.css'
import { leaveMovedFocus } from './leave-moved-focus'
import { createMenuItems } from './menu-items'
import { usePortalContentLayerStyle } from './portal-layer'

export const ContextMenu = Primitive.Root
export const ContextMenuTrigger = Primitive.Trigger
export const ContextMenuGroup = Primitive.Group
export const ContextMenuRadioGroup = Primitive.RadioGroup
export const ContextMenuSub = Primitive.Sub

/**
 * Made once, as the module loads. Made during a render, the items would be new component types
 * each time, and React would mount them afresh.
 */
const items = createMenuItems(Primitive, 'context-menu')
export const ContextMenuItem = items.Item
export const ContextMenuSubTrigger = items.SubTrigger
export const ContextMenuCheckboxItem = items.CheckboxItem
export const ContextMenuRadioItem = items.RadioItem
export const ContextMenuLabel = items.Label
export const ContextMenuSeparator = items.Separator

/**
 * The layer style is spread last, so it wins over a caller's style for the same property. The
 * collision padding stands before the props and is only a default.
 */
export function ContextMenuContent({ onCloseAutoFocus, style, className, ...props }: ComponentProps<typeof Primitive.Content>) {
  const layerStyle = usePortalContentLayerStyle()
  return (
    <Primitive.Portal>
      <Primitive.Content
        data-slot="context-menu-content"
        collisionPadding={8}
        {...props}
        className={classNames('menu-surface', className)}
        style={{ ...style, ...layerStyle }}
        onCloseAutoFocus={(event) => {
          // The caller's handler goes first, so leaveMovedFocus gets the event with whatever the
          // caller has already decided about it.
          onCloseAutoFocus?.(event)
          leaveMovedFocus(event)
        }}
      />
    </Primitive.Portal>
  )
}

/**
 * By default it lies 12 pixels beside its trigger and starts 6 pixels above the trigger's top
 * edge, which the caller can change.
 */
export function ContextMenuSubContent({ style, className, ...props }: ComponentProps<typeof Primitive.SubContent>) {
  const layerStyle = usePortalContentLayerStyle()
  return (
    <Primitive.Portal>
      <Primitive.SubContent
        data-slot="context-menu-sub-content"
        sideOffset={12}
        alignOffset={-6}
        collisionPadding={8}
        {...props}
        className={classNames('menu-surface', className)}
        style={{ ...style, ...layerStyle }}
      />
    </Primitive.Portal>
  )
}

export function ContextMenuShortcut({ className, ...props }: ShortcutKeysProps) {
  return <ShortcutKeys data-slot="context-menu-shortcut" {...props} className={classNames('menu-end', className)} />
}

/**
 * The button's own onSelect would be React's event for selected text. Here it is the menu's, which
 * comes when the item is chosen.
 */
export interface ContextMenuButtonItemProps extends Omit<ButtonProps, 'onSelect'> {
  onSelect?: (event: Event) => void
}

/** An item drawn as a button, for looks that items don't have. */
export function ContextMenuButtonItem({
  disabled,
  onSelect,
  type = 'button',
  variant = 'none',
  className,
  ...props
}: ContextMenuButtonItemProps) {
  // With asChild, item and button become one element. Disabled goes to both, since the menu must
  // skip the item and the button must look the part. Only the variant 'none' gets the look of an
  // item.
  return (
    <Primitive.Item asChild disabled={disabled} onSelect={onSelect}>
      <Button
        data-slot="context-menu-button-item"
        type={type}
        variant={variant}
        disabled={disabled}
        {...props}
        className={classNames('menu-item menu-button-item', variant === 'none' && 'menu-item-look', className)}
      />
    </Primitive.Item>
  )
}

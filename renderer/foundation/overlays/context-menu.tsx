import { Check, ChevronRight } from 'lucide-react'
import { ContextMenu as Primitive } from 'radix-ui'
import type { ComponentProps } from 'react'
import { Button, type ButtonProps } from '../controls/button'
import { classNames } from '../controls/class-names'
import { ShortcutKeys, type ShortcutKeysProps } from '../controls/shortcut-keys'
import './surface.css'
import './menu.css'
import { usePortalContentLayerStyle } from './portal-layer'

export const ContextMenu = Primitive.Root
export const ContextMenuTrigger = Primitive.Trigger
export const ContextMenuGroup = Primitive.Group
export const ContextMenuRadioGroup = Primitive.RadioGroup
export const ContextMenuSub = Primitive.Sub

export function ContextMenuContent({ style, className, ...props }: ComponentProps<typeof Primitive.Content>) {
  const layerStyle = usePortalContentLayerStyle()
  return (
    <Primitive.Portal>
      <Primitive.Content
        data-slot="context-menu-content"
        collisionPadding={8}
        {...props}
        className={classNames('menu-surface', className)}
        style={{ ...style, ...layerStyle }}
      />
    </Primitive.Portal>
  )
}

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

interface InsetProps {
  /** Starts where the texts of checkbox and radio items start. */
  inset?: boolean
}

export interface ContextMenuItemProps extends ComponentProps<typeof Primitive.Item>, InsetProps {
  /** Red, for what takes something away. */
  destructive?: boolean
}

export function ContextMenuItem({ inset, destructive, className, ...props }: ContextMenuItemProps) {
  return (
    <Primitive.Item
      data-slot="context-menu-item"
      data-inset={inset || undefined}
      data-destructive={destructive || undefined}
      {...props}
      className={classNames('menu-item menu-item-look', className)}
    />
  )
}

export function ContextMenuSubTrigger({ inset, className, children, ...props }: ComponentProps<typeof Primitive.SubTrigger> & InsetProps) {
  return (
    <Primitive.SubTrigger
      data-slot="context-menu-sub-trigger"
      data-inset={inset || undefined}
      {...props}
      className={classNames('menu-item menu-item-look', className)}
    >
      {children}
      <ChevronRight size={16} className="menu-end" />
    </Primitive.SubTrigger>
  )
}

export function ContextMenuCheckboxItem({ className, children, ...props }: ComponentProps<typeof Primitive.CheckboxItem>) {
  return (
    <Primitive.CheckboxItem
      data-slot="context-menu-checkbox-item"
      {...props}
      className={classNames('menu-item menu-item-look menu-item-choice', className)}
    >
      <Primitive.ItemIndicator className="menu-indicator">
        <Check size={16} />
      </Primitive.ItemIndicator>
      {children}
    </Primitive.CheckboxItem>
  )
}

export function ContextMenuRadioItem({ className, children, ...props }: ComponentProps<typeof Primitive.RadioItem>) {
  return (
    <Primitive.RadioItem
      data-slot="context-menu-radio-item"
      {...props}
      className={classNames('menu-item menu-item-look menu-item-choice', className)}
    >
      <Primitive.ItemIndicator className="menu-indicator">
        <span className="menu-dot" />
      </Primitive.ItemIndicator>
      {children}
    </Primitive.RadioItem>
  )
}

export function ContextMenuLabel({ inset, className, ...props }: ComponentProps<typeof Primitive.Label> & InsetProps) {
  return (
    <Primitive.Label
      data-slot="context-menu-label"
      data-inset={inset || undefined}
      {...props}
      className={classNames('menu-label', className)}
    />
  )
}

export function ContextMenuSeparator({ className, ...props }: ComponentProps<typeof Primitive.Separator>) {
  return <Primitive.Separator data-slot="context-menu-separator" {...props} className={classNames('menu-separator', className)} />
}

export function ContextMenuShortcut({ className, ...props }: ShortcutKeysProps) {
  return <ShortcutKeys data-slot="context-menu-shortcut" {...props} className={classNames('menu-end', className)} />
}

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

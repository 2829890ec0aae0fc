import { Check, ChevronRight } from 'lucide-react'
import { DropdownMenu as Primitive } from 'radix-ui'
import type { ComponentProps } from 'react'
import { classNames } from '../controls/class-names'
import { useFloatingSurfaceBoundaryRef } from './floating-surface-boundary'
import './surface.css'
import './menu.css'
import { usePortalContentLayerStyle } from './portal-layer'

export const DropdownMenu = Primitive.Root
export const DropdownMenuTrigger = Primitive.Trigger
export const DropdownMenuGroup = Primitive.Group
export const DropdownMenuRadioGroup = Primitive.RadioGroup
export const DropdownMenuSub = Primitive.Sub

export interface DropdownMenuContentProps extends ComponentProps<typeof Primitive.Content> {
  container?: HTMLElement | null | undefined
}

export function DropdownMenuContent({ container, sideOffset = 8, style, className, ref, ...props }: DropdownMenuContentProps) {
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
      />
    </Primitive.Portal>
  )
}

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

interface InsetProps {
  /** Starts where the texts of checkbox and radio items start. */
  inset?: boolean
}

export interface DropdownMenuItemProps extends ComponentProps<typeof Primitive.Item>, InsetProps {
  /** Red, for what takes something away. */
  destructive?: boolean
}

export function DropdownMenuItem({ inset, destructive, className, ...props }: DropdownMenuItemProps) {
  return (
    <Primitive.Item
      data-slot="dropdown-menu-item"
      data-inset={inset || undefined}
      data-destructive={destructive || undefined}
      {...props}
      className={classNames('menu-item menu-item-look', className)}
    />
  )
}

export function DropdownMenuSubTrigger({ inset, className, children, ...props }: ComponentProps<typeof Primitive.SubTrigger> & InsetProps) {
  return (
    <Primitive.SubTrigger
      data-slot="dropdown-menu-sub-trigger"
      data-inset={inset || undefined}
      {...props}
      className={classNames('menu-item menu-item-look', className)}
    >
      {children}
      <ChevronRight size={16} className="menu-end" />
    </Primitive.SubTrigger>
  )
}

export function DropdownMenuCheckboxItem({ className, children, ...props }: ComponentProps<typeof Primitive.CheckboxItem>) {
  return (
    <Primitive.CheckboxItem
      data-slot="dropdown-menu-checkbox-item"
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

export function DropdownMenuRadioItem({ className, children, ...props }: ComponentProps<typeof Primitive.RadioItem>) {
  return (
    <Primitive.RadioItem
      data-slot="dropdown-menu-radio-item"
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

export function DropdownMenuLabel({ inset, className, ...props }: ComponentProps<typeof Primitive.Label> & InsetProps) {
  return (
    <Primitive.Label
      data-slot="dropdown-menu-label"
      data-inset={inset || undefined}
      {...props}
      className={classNames('menu-label', className)}
    />
  )
}

export function DropdownMenuSeparator({ className, ...props }: ComponentProps<typeof Primitive.Separator>) {
  return <Primitive.Separator data-slot="dropdown-menu-separator" {...props} className={classNames('menu-separator', className)} />
}

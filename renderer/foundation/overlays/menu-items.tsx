/*
 * Builds the entries of a menu on top of a given set of Radix primitives, so that different kinds
 * of menu share one markup and one look. The factory closes over the primitives and a slot prefix,
 * and its components hand the props they don't use on to the primitive. State such as checked or
 * disabled therefore stays with Radix, while the classes and data attributes set here carry the
 * look.
 */
import { Check, ChevronRight } from 'lucide-react'
import type { DropdownMenu } from 'radix-ui'
import type { ComponentProps } from 'react'
import { classNames } from '../controls/class-names'
import './menu.css'

/** What both kinds of menu are made of. */
type MenuParts = Pick<typeof DropdownMenu, 'Item' | 'SubTrigger' | 'CheckboxItem' | 'RadioItem' | 'ItemIndicator' | 'Label' | 'Separator'>

interface InsetProps {
  /** Starts where the texts of checkbox and radio items start. */
  inset?: boolean
}

export interface MenuItemProps extends ComponentProps<MenuParts['Item']>, InsetProps {
  /** Red, for what takes something away. */
  destructive?: boolean
}

/** The entries of a menu, which look the same wherever it opens. `slot` names it in the page. */
export function createMenuItems(Primitive: MenuParts, slot: string) {
  // The spread comes after the data attributes, so a caller can replace them, but before
  // `className`, so that a caller's class joins the fixed ones. `|| undefined` leaves the
  // attribute out when the flag is false; React would otherwise write data-inset="false", which a
  // selector for the bare attribute still matches.
  function Item({ inset, destructive, className, ...props }: MenuItemProps) {
    return (
      <Primitive.Item
        data-slot={`${slot}-item`}
        data-inset={inset || undefined}
        data-destructive={destructive || undefined}
        {...props}
        className={classNames('menu-item menu-item-look', className)}
      />
    )
  }

  function SubTrigger({ inset, className, children, ...props }: ComponentProps<MenuParts['SubTrigger']> & InsetProps) {
    return (
      <Primitive.SubTrigger
        data-slot={`${slot}-sub-trigger`}
        data-inset={inset || undefined}
        {...props}
        className={classNames('menu-item menu-item-look', className)}
      >
        {children}
        <ChevronRight size={16} className="menu-end" />
      </Primitive.SubTrigger>
    )
  }

  // Radix shows the indicator only while the item is checked, so an unchecked item holds just its
  // children.
  function CheckboxItem({ className, children, ...props }: ComponentProps<MenuParts['CheckboxItem']>) {
    return (
      <Primitive.CheckboxItem
        data-slot={`${slot}-checkbox-item`}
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

  function RadioItem({ className, children, ...props }: ComponentProps<MenuParts['RadioItem']>) {
    return (
      <Primitive.RadioItem
        data-slot={`${slot}-radio-item`}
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

  function Label({ inset, className, ...props }: ComponentProps<MenuParts['Label']> & InsetProps) {
    return (
      <Primitive.Label
        data-slot={`${slot}-label`}
        data-inset={inset || undefined}
        {...props}
        className={classNames('menu-label', className)}
      />
    )
  }

  function Separator({ className, ...props }: ComponentProps<MenuParts['Separator']>) {
    return <Primitive.Separator data-slot={`${slot}-separator`} {...props} className={classNames('menu-separator', className)} />
  }

  // Call the factory at module level: each call makes new component types, and doing so during a
  // render would remount the entries.
  return { Item, SubTrigger, CheckboxItem, RadioItem, Label, Separator }
}

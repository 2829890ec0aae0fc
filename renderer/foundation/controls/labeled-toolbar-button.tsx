/*
 * A ghost button that fixes its variant, size and type and shows an icon beside a visible label,
 * so callers supply only content and behaviour.
 */
import type { ReactNode } from 'react'
import { Button, type ButtonProps } from './button'
import { classNames } from './class-names'

export interface LabeledToolbarButtonProps
  extends Omit<ButtonProps, 'variant' | 'size' | 'type' | 'children' | 'iconLeft' | 'iconRight' | 'asChild'> {
  icon: ReactNode
  label: string
  /**
   * Left out, the button has no `aria-pressed` and is a plain action; false makes it a toggle that
   * is off.
   */
  active?: boolean
}

export function LabeledToolbarButton({ icon, label, active, className, ...props }: LabeledToolbarButtonProps) {
  return (
    <Button
      type="button"
      variant="ghost"
      size="lg"
      data-active={active || undefined}
      aria-pressed={active}
      {...props}
      className={classNames('labeled-toolbar-button text-xs', className)}
    >
      <span className="grid size-4 place-items-center *:size-4">{icon}</span>
      <span>{label}</span>
    </Button>
  )
}

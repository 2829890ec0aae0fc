import type { ReactNode } from 'react'
import { Button, type ButtonProps } from '../foundation/controls'
import { ControlTooltip } from './control-tooltip'

export interface NodeBarButtonProps extends Omit<ButtonProps, 'children'> {
  icon: ReactNode
  label: string
  /** For an action that its icon explains. The label is then its tooltip. */
  iconOnly?: boolean
  /** What it does, or why it can't. */
  tooltip?: string | undefined
}

/** A control of the bar above the selected node. */
export function NodeBarButton({ icon, label, iconOnly = false, tooltip = iconOnly ? label : undefined, ...props }: NodeBarButtonProps) {
  return (
    <ControlTooltip content={tooltip} side="top" className="flex-none">
      <Button type="button" variant="ghost" size={iconOnly ? 'icon' : 'md'} aria-label={label} iconLeft={icon} {...props}>
        {!iconOnly && label}
      </Button>
    </ControlTooltip>
  )
}

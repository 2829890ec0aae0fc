import type { ReactElement } from 'react'
import { WithTooltip } from '../../foundation/overlays'

export interface ScriptBatchActionTooltipProps {
  disabled: boolean
  reason?: string | undefined
  side?: 'top' | 'bottom'
  children: ReactElement
}

/** Tells why a button is disabled. Such a button takes no pointer events, so the tooltip belongs to a wrapper. */
export function ScriptBatchActionTooltip({ disabled, reason, side = 'bottom', children }: ScriptBatchActionTooltipProps) {
  if (!disabled || !reason) return children
  return (
    <WithTooltip tooltip={reason} side={side}>
      <span className="inline-flex cursor-not-allowed">{children}</span>
    </WithTooltip>
  )
}

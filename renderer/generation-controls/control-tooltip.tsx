import type { ReactNode } from 'react'
import { classNames } from '../foundation/controls'
import { WithTooltip } from '../foundation/overlays'

interface ControlTooltipProps {
  content: ReactNode
  side?: 'top' | 'bottom' | undefined
  className?: string | undefined
  children: ReactNode
}

/** Stands around the control, so that a disabled one can still tell why it is. */
export function ControlTooltip({ content, side = 'bottom', className, children }: ControlTooltipProps) {
  return (
    <WithTooltip tooltip={content} side={side}>
      <span
        className={classNames('inline-flex min-w-0 has-disabled:cursor-not-allowed', className)}
        onFocus={(event) => {
          // A list or panel that closes gives the focus back, which is no call for an explanation. Whoever tabs comes from somewhere.
          if (!event.relatedTarget || !event.target.matches(':focus-visible')) event.preventDefault()
        }}
      >
        {children}
      </span>
    </WithTooltip>
  )
}

/** A short rule between the controls of a row. */
export const ControlSeparator = () => <span aria-hidden className="h-4 w-px flex-none bg-border-strong" />

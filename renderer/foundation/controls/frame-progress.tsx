import type { ComponentProps } from 'react'
import { classNames } from './class-names'
import './waiting.css'

export interface FrameProgressProps extends Omit<ComponentProps<'div'>, 'children'> {
  /** The accessible name. */
  label: string
  /** From 0 to 1. Without a value a light runs along the frames. */
  value?: number | undefined
  size?: 'sm' | 'md'
}

/** Progress counted in frames: a row of ticks that light up from the left. */
export function FrameProgress({ label, value, size = 'md', className, style, ...props }: FrameProgressProps) {
  const percent = value === undefined ? undefined : Math.round(Math.min(1, Math.max(0, value)) * 100)
  return (
    <div
      data-slot="frame-progress"
      role="progressbar"
      aria-label={label}
      aria-valuenow={percent}
      aria-valuemin={0}
      aria-valuemax={100}
      data-size={size}
      data-running={percent === undefined || undefined}
      {...props}
      className={classNames('frame-progress', className)}
      style={{ '--frame-progress': `${percent ?? 0}%`, ...style } as typeof style}
    />
  )
}

/*
 * Draws a segmented progress ring around an icon, one dashed circle for each segment, turned so
 * that the first starts at the top.
 */
import type { ReactNode } from 'react'
import { classNames } from '../../foundation/controls'

interface WorkflowProgressIconProps {
  ready: number
  total: number
  /** The icon in its middle. */
  children: ReactNode
}

const RADIUS = 13.75
const CIRCUMFERENCE = 2 * Math.PI * RADIUS

/** A ring with one segment for each item, which fills when all are ready. */
export function WorkflowProgressIcon({ ready, total, children }: WorkflowProgressIconProps) {
  // A total of 0 is never complete, although 0 of 0 are ready.
  const isComplete = total > 0 && ready >= total
  // At least one segment, so that an empty list shows a plain ring and nothing is divided by zero.
  const count = Math.max(total, 1)
  const span = CIRCUMFERENCE / count
  // With 4 items a span is about 21.6 and the gap 1.75; from 11 items on, 22% of the span is
  // smaller and keeps the segments visible.
  const gap = count > 1 ? Math.min(1.75, 0.22 * span) : 0
  return (
    <span aria-hidden className={classNames('relative grid size-8 flex-none place-items-center', isComplete && 'text-fg-on-brand')}>
      <svg viewBox="0 0 32 32" fill="none" strokeWidth={3.5} className="absolute inset-0 size-full -rotate-90">
        {Array.from({ length: count }, (_, position) => (
          <circle
            key={position}
            cx={16}
            cy={16}
            r={RADIUS}
            strokeDasharray={`${span - gap} ${CIRCUMFERENCE}`}
            strokeDashoffset={-(position * span + gap / 2)}
            className={position < Math.min(ready, total) ? 'stroke-brand' : 'stroke-border-strong'}
          />
        ))}
        {isComplete && <circle cx={16} cy={16} r={10.75} className="fill-brand" />}
      </svg>
      <span className="relative grid">{children}</span>
    </span>
  )
}

import { Zap } from 'lucide-react'
import type { ComponentProps, ReactNode } from 'react'
import './badge.css'
import { classNames } from './class-names'

export interface BadgeProps extends ComponentProps<'span'> {
  /** `media` is for badges over pictures. */
  tone?: 'neutral' | 'brand' | 'warn' | 'error' | 'media'
}

export function Badge({ tone = 'neutral', className, ...props }: BadgeProps) {
  return <span data-slot="badge" data-tone={tone} {...props} className={classNames('badge', className)} />
}

/** A round number, such as how many items a section holds. */
export function CountBadge({ className, ...props }: ComponentProps<'span'>) {
  return <span data-slot="count-badge" {...props} className={classNames('count-badge', className)} />
}

/** An amount of credits. */
export function Credits({ className, children, ...props }: ComponentProps<'span'> & { children: ReactNode }) {
  return (
    <span data-slot="credits" {...props} className={classNames('credits', className)}>
      <Zap size={13} fill="currentColor" />
      {children}
    </span>
  )
}

/** Goes with a word that says the same, never alone. */
export function StatusDot({
  status,
  className,
  ...props
}: ComponentProps<'span'> & { status: 'online' | 'degraded' | 'offline' | 'checking' }) {
  return <span data-slot="status-dot" data-status={status} aria-hidden {...props} className={classNames('status-dot', className)} />
}

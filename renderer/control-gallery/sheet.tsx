/*
 * Provides the frame of a gallery sheet and the titled groups inside it.
 */
import type { ReactNode } from 'react'
import { classNames } from '../foundation/controls'

/**
 * Absolutely placed children are measured from this section, and whatever reaches beyond its edges
 * is cut off.
 */
export function Sheet({ label, className, children }: { label: string; className?: string; children: ReactNode }) {
  return (
    <section aria-label={label} className={classNames('relative w-[1440px] overflow-hidden px-9 py-7', className)}>
      {children}
    </section>
  )
}

/**
 * Positions itself only through the `className` it is given.
 */
export function Group({ title, className, children }: { title: string; className?: string; children: ReactNode }) {
  return (
    <section className={className}>
      <h2 className="mb-3 text-2xs font-semibold text-fg-muted">{title}</h2>
      {children}
    </section>
  )
}

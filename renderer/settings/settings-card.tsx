import type { ComponentProps, ReactNode } from 'react'
import { classNames } from '../foundation/controls'

export function SettingsCard({ className, ...props }: ComponentProps<'div'>) {
  return (
    <div {...props} className={classNames('grid min-w-0 content-start gap-4 rounded-xl border border-border bg-card p-5', className)} />
  )
}

export function CardHeading({
  icon,
  title,
  description,
  badge,
}: {
  icon?: ReactNode
  title: string
  description?: string
  badge?: ReactNode
}) {
  return (
    <header className="grid gap-1">
      <div className="flex flex-wrap items-center gap-2">
        {icon}
        <h3 className="text-base font-semibold">{title}</h3>
        {badge}
      </div>
      {description && <p className="text-fg-secondary">{description}</p>}
    </header>
  )
}

export function SettingsSection({ title, description, children }: { title: string; description: string; children: ReactNode }) {
  return (
    <section className="grid gap-4">
      <header>
        <h2 className="text-lg font-semibold">{title}</h2>
        <p className="mt-0.5 text-fg-secondary">{description}</p>
      </header>
      {children}
    </section>
  )
}

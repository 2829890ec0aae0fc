/*
 * Draws the heading of a section in one line, with icon, title and count, and a description after
 * them if there is one. The heading keeps its width, so in a narrow space it is the description
 * that is cut short.
 */
import { CountBadge } from '../../foundation/controls'
import type { IconComponent } from '../../foundation/page-chrome'

interface SectionHeadingProps {
  icon: IconComponent
  title: string
  count: number
  description?: string | undefined
}

export function SectionHeading({ icon: Icon, title, count, description }: SectionHeadingProps) {
  return (
    <div className="flex h-8 min-w-0 items-center gap-3">
      <h2 className="flex flex-none items-center gap-2 text-lg font-semibold tracking-title">
        <Icon size={18} className="text-fg-secondary" />
        {title}
        <CountBadge>{count}</CountBadge>
      </h2>
      {description && <p className="truncate text-xs text-fg-muted">{description}</p>}
    </div>
  )
}

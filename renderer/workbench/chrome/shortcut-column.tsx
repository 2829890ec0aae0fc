/*
 * Draws one titled list of shortcuts, with an icon, a name and key caps on each line.
 */
import { useId } from 'react'
import { ShortcutKeys } from '../../foundation/controls'
import type { IconComponent } from '../../foundation/page-chrome'

export interface ShortcutRow {
  icon: IconComponent
  /** Also tells the rows of a column apart. */
  label: string
  keys: readonly string[]
}

export function ShortcutColumn({ title, rows }: { title: string; rows: readonly ShortcutRow[] }) {
  // Ties the list to its heading for screen readers. Several columns stand on the page together,
  // and a fixed id would be repeated; useId gives each column its own.
  const titleId = useId()
  return (
    <div>
      <h3 id={titleId} className="mb-2 text-2xs font-semibold text-fg-muted">
        {title}
      </h3>
      <ul aria-labelledby={titleId} className="grid gap-1">
        {rows.map(({ icon: Icon, label, keys }) => (
          <li key={label} className="flex min-h-7 items-center gap-2">
            <Icon size={16} className="flex-none text-fg-secondary" />
            <span className="min-w-0 flex-1">{label}</span>
            <ShortcutKeys keys={keys} className="flex-none" />
          </li>
        ))}
      </ul>
    </div>
  )
}

import { Fragment } from 'react'
import { ShortcutKeys } from '../../foundation/controls'
import type { IconComponent } from '../../foundation/page-chrome'

export interface ShortcutGestureProps {
  icon: IconComponent
  label: string
  hint?: string
  /** Each is a list of key caps that go together. */
  alternatives: readonly (readonly string[])[]
  /** Stands between two alternatives, unless a hint says how they belong together. */
  separator: string
}

export function ShortcutGesture({ icon: Icon, label, hint, alternatives, separator }: ShortcutGestureProps) {
  return (
    <div className="grid content-start gap-2">
      <div className="flex items-center gap-2">
        <Icon size={16} className="flex-none text-fg-secondary" />
        {label}
        {hint && <span className="text-2xs text-fg-muted">{hint}</span>}
      </div>
      <div className="flex flex-wrap items-center gap-1.5">
        {alternatives.map((keys, index) => (
          <Fragment key={keys.join()}>
            {index > 0 && !hint && <span className="text-2xs text-fg-muted">{separator}</span>}
            <ShortcutKeys keys={keys} />
          </Fragment>
        ))}
      </div>
    </div>
  )
}

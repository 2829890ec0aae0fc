import type { ComponentProps } from 'react'
import './badge.css'
import { classNames } from './class-names'

/** Elsewhere Ctrl does the same, and is what people look for on their keyboard. */
export const hasCommandKey = navigator.platform.startsWith('Mac')

export interface ShortcutKeysProps extends ComponentProps<'span'> {
  /** One key cap per label, such as "⌘" and "C". */
  keys: readonly string[]
}

export function ShortcutKeys({ keys, className, ...props }: ShortcutKeysProps) {
  return (
    <span data-slot="shortcut-keys" {...props} className={classNames('shortcut-keys', className)}>
      {keys.map((key) => (
        <kbd key={key} className="key-cap">
          {key === '⌘' && !hasCommandKey ? 'Ctrl' : key}
        </kbd>
      ))}
    </span>
  )
}

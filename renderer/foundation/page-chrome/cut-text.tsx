import type { ComponentProps } from 'react'
import { classNames } from '../controls'

/** Text on one line. When it doesn't fit, it ends in an ellipsis and a tooltip shows it whole. */
export function CutText({ className, onPointerEnter, ...props }: ComponentProps<'span'>) {
  return (
    <span
      {...props}
      className={classNames('block min-w-0 truncate', className)}
      onPointerEnter={(event) => {
        onPointerEnter?.(event)
        const text = event.currentTarget
        text.title = text.scrollWidth > text.clientWidth ? text.innerText : ''
      }}
    />
  )
}

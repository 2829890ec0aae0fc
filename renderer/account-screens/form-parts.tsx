import type { ComponentProps, ReactNode } from 'react'
import { classNames } from '../foundation/controls'

/** The screens check their fields themselves, in the user's language. */
export function Form({ onSubmit, children }: { onSubmit: () => void; children: ReactNode }) {
  return (
    <form
      noValidate
      className="grid gap-4"
      onSubmit={(event) => {
        event.preventDefault()
        onSubmit()
      }}
    >
      {children}
    </form>
  )
}

/** Nothing while there is no failure. */
export function FailureNotice({ className, children, ...props }: ComponentProps<'p'>) {
  if (!children) return null
  return (
    <p role="alert" {...props} className={classNames('rounded-md bg-error-light px-3 py-2 text-fg-danger', className)}>
      {children}
    </p>
  )
}

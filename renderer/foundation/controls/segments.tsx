import { RadioGroup as Primitive } from 'radix-ui'
import type { ComponentProps } from 'react'
import { classNames } from './class-names'
import './tabs.css'

/** A choice between a few short values that all stay in sight. Needs an `aria-label`. */
export function Segments({ className, ...props }: ComponentProps<typeof Primitive.Root>) {
  return <Primitive.Root data-slot="segments" orientation="horizontal" {...props} className={classNames('segments', className)} />
}

export function Segment({ className, ...props }: ComponentProps<typeof Primitive.Item>) {
  return <Primitive.Item data-slot="segment" {...props} className={classNames('segment', className)} />
}

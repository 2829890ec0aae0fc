import type { ComponentProps } from 'react'
import { classNames } from './class-names'
import './waiting.css'

/** Stands in for content that is on its way; give it that content's size. */
export function Skeleton({ className, ...props }: ComponentProps<'div'>) {
  return <div data-slot="skeleton" aria-hidden {...props} className={classNames('skeleton', className)} />
}

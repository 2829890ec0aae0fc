import type { ComponentProps } from 'react'
import { classNames } from './class-names'
import './waiting.css'

/** Four corner marks inside the nearest positioned box: this frame waits for a picture. */
export function ViewfinderCorners({ className, ...props }: ComponentProps<'span'>) {
  return <span data-slot="viewfinder-corners" aria-hidden {...props} className={classNames('viewfinder-corners', className)} />
}

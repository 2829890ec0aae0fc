import { RadioGroup as Primitive } from 'radix-ui'
import type { ComponentProps } from 'react'
import './choices.css'
import { classNames } from './class-names'

export function RadioGroup({ className, ...props }: ComponentProps<typeof Primitive.Root>) {
  return <Primitive.Root data-slot="radio-group" {...props} className={classNames('radio-group', className)} />
}

export function Radio({ className, ...props }: ComponentProps<typeof Primitive.Item>) {
  return <Primitive.Item data-slot="radio" {...props} className={classNames('radio', className)} />
}

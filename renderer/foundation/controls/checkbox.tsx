/*
 * Dresses the Radix checkbox in the kit's class. The indicator mounts only while the box is
 * checked or indeterminate, and it holds both icons without choosing between them here.
 */
import { Check, Minus } from 'lucide-react'
import { Checkbox as Primitive } from 'radix-ui'
import type { ComponentProps } from 'react'
import './choices.css'
import { classNames } from './class-names'

export function Checkbox({ className, ...props }: ComponentProps<typeof Primitive.Root>) {
  return (
    <Primitive.Root data-slot="checkbox" {...props} className={classNames('checkbox', className)}>
      <Primitive.Indicator className="checkbox-mark">
        <Check size={13} />
        <Minus size={13} />
      </Primitive.Indicator>
    </Primitive.Root>
  )
}

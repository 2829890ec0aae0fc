import { Slider as Primitive } from 'radix-ui'
import type { ComponentProps } from 'react'
import './choices.css'
import { classNames } from './class-names'

export interface SliderProps
  extends Omit<ComponentProps<typeof Primitive.Root>, 'value' | 'defaultValue' | 'onValueChange' | 'onValueCommit' | 'aria-label'> {
  /** The accessible name. */
  label: string
  value: number
  /** The value as it is read aloud, such as "80 %". */
  valueText?: string
  onValueChange: (value: number) => void
  /** Called once when the user lets go. */
  onValueCommit?: (value: number) => void
}

export function Slider({ label, value, valueText, onValueChange, onValueCommit, className, ...props }: SliderProps) {
  return (
    <Primitive.Root
      data-slot="slider"
      {...props}
      value={[value]}
      onValueChange={([next = value]) => onValueChange(next)}
      onValueCommit={([next = value]) => onValueCommit?.(next)}
      className={classNames('slider', className)}
    >
      <Primitive.Track className="slider-track">
        <Primitive.Range className="slider-range" />
      </Primitive.Track>
      <Primitive.Thumb aria-label={label} aria-valuetext={valueText} className="slider-thumb" />
    </Primitive.Root>
  )
}

import { useState } from 'react'
import { Field } from './field'
import { NumberInput, readNumber } from './number-input'

interface NumberFieldProps {
  label: string
  value: number
  step?: number
  min: number
  max?: number | undefined
  suffix?: string
  /** For a field that stands in a row of controls. */
  className?: string
  onChange: (value: number) => void
}

/** What is typed counts on Enter or on leaving: on its way to 0.5, a scale is 0. A step counts at once. */
export function NumberField({ label, value, className, onChange, ...range }: NumberFieldProps) {
  const [typed, setTyped] = useState<string>()

  function report(next: number | undefined) {
    setTyped(undefined)
    if (next !== undefined && next !== value) onChange(next)
  }

  return (
    <Field label={label} className={className}>
      <NumberInput
        {...range}
        value={typed ?? (Number.isFinite(value) ? value : 0)}
        onType={setTyped}
        onStep={report}
        onBlur={() => report(readNumber(typed))}
        onKeyDown={({ key }) => {
          if (key === 'Enter') report(readNumber(typed))
          if (key === 'Escape') setTyped(undefined)
        }}
      />
    </Field>
  )
}

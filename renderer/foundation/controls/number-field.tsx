import { type ChangeEvent, useState } from 'react'
import { Field } from './field'
import { Input } from './input'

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

  function report(text: string | undefined) {
    setTyped(undefined)
    if (text !== undefined && Number.isFinite(Number(text)) && Number(text) !== value) onChange(Number(text))
  }

  function change({ target, nativeEvent }: ChangeEvent<HTMLInputElement>) {
    const isTyped = nativeEvent instanceof InputEvent && nativeEvent.inputType !== '' && nativeEvent.inputType !== 'insertReplacementText'
    if (isTyped) setTyped(target.value)
    else report(target.value)
  }

  return (
    <Field label={label} className={className}>
      <Input
        type="number"
        {...range}
        value={typed ?? (Number.isFinite(value) ? value : 0)}
        onChange={change}
        onBlur={() => report(typed)}
        onKeyDown={({ key }) => {
          if (key === 'Enter') report(typed)
          if (key === 'Escape') setTyped(undefined)
        }}
      />
    </Field>
  )
}

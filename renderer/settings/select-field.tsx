import { Field, Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../foundation/controls'

interface SelectFieldProps<Value extends string> {
  label: string
  /** Empty while nothing is chosen. */
  value: Value | ''
  options: readonly { value: Value; label: string }[]
  placeholder?: string
  disabled?: boolean
  className?: string
  onChange: (value: Value) => void
}

export function SelectField<Value extends string>({
  label,
  value,
  options,
  placeholder,
  disabled,
  className,
  onChange,
}: SelectFieldProps<Value>) {
  function choose(chosen: string) {
    // Inside a form the select also reports an empty value when its options change.
    const option = options.find((each) => each.value === chosen)
    if (option) onChange(option.value)
  }
  return (
    <Field label={label} className={className}>
      <Select value={value} disabled={disabled} onValueChange={choose}>
        <SelectTrigger>
          <SelectValue placeholder={placeholder} />
        </SelectTrigger>
        <SelectContent>
          {options.map((option) => (
            <SelectItem key={option.value} value={option.value}>
              {option.label}
            </SelectItem>
          ))}
        </SelectContent>
      </Select>
    </Field>
  )
}

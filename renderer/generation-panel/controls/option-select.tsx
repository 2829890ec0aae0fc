/*
 * Builds a labelled select from a list of options and reports a choice with the narrow type of
 * those options. The same lookup serves both directions, for the value shown and for the value
 * chosen.
 */
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../foundation/controls'

interface OptionSelectProps<Value extends string> {
  label: string
  placeholder?: string
  /** One that isn't offered shows as none. */
  value: string | undefined
  options: readonly { value: Value; label: string }[]
  disabled?: boolean
  onChange: (value: Value) => void
}

export function OptionSelect<Value extends string>({
  label,
  placeholder,
  value,
  options,
  disabled = false,
  onChange,
}: OptionSelectProps<Value>) {
  // Returns the option's own value, which turns a loose string into Value without a cast; an
  // unknown string gives undefined.
  const find = (wanted: string | undefined) => options.find((option) => option.value === wanted)?.value
  return (
    <Select
      value={find(value) ?? ''}
      disabled={disabled}
      onValueChange={(next) => {
        const chosen = find(next)
        // An empty string is dropped here, so an option with an empty value would never be
        // reported.
        if (chosen) onChange(chosen)
      }}
    >
      <SelectTrigger aria-label={label} className="w-full min-w-0">
        <SelectValue placeholder={placeholder} />
      </SelectTrigger>
      <SelectContent className="max-w-lg">
        {options.map((option) => (
          <SelectItem key={option.value} value={option.value}>
            {option.label}
          </SelectItem>
        ))}
      </SelectContent>
    </Select>
  )
}

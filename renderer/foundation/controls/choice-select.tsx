/*
 * Turns a list of string choices into a select, with `nameOf` supplying what the user reads. The
 * value is controlled: a pick goes to `onChange`, and the trigger follows once the caller passes
 * the new value.
 */
import type { ReactNode } from 'react'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from './select'

interface ChoiceSelectProps<Choice extends string> {
  label: string
  value: Choice
  /**
   * Must be distinct, since each one is also its item's React key.
   */
  choices: readonly Choice[]
  nameOf: (choice: Choice) => ReactNode
  onChange: (choice: Choice) => void
  className?: string
}

export function ChoiceSelect<Choice extends string>({ label, value, choices, nameOf, onChange, className }: ChoiceSelectProps<Choice>) {
  // The cast holds because the items carry only members of `choices`.
  return (
    <Select value={value} onValueChange={(choice) => onChange(choice as Choice)}>
      <SelectTrigger aria-label={label} className={className}>
        <SelectValue />
      </SelectTrigger>
      <SelectContent>
        {choices.map((choice) => (
          <SelectItem key={choice} value={choice}>
            {nameOf(choice)}
          </SelectItem>
        ))}
      </SelectContent>
    </Select>
  )
}

/*
 * Shows a counter computed elsewhere; an invalid field gets the `over` level even when its text is
 * short.
 */
import type { FieldCount as Count } from './field-rules'

interface FieldCountProps {
  slot: 'input-count' | 'textarea-count'
  count: Count
  invalid: boolean
}

export function FieldCount({ slot, count, invalid }: FieldCountProps) {
  return (
    <span data-slot={slot} className="field-count" data-level={invalid ? 'over' : count.level}>
      {count.text}
    </span>
  )
}

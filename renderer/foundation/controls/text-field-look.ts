import './field.css'
import type { FieldTone } from './field-rules'

/** Everything that takes a text or a choice looks alike. */
export const TEXT_FIELD_VARIANTS = {
  default: 'text-field',
  filled: 'text-field text-field-filled',
  plain: 'text-field text-field-plain',
}
export const TEXT_FIELD_TONES: Record<FieldTone, string> = { default: 'text-field-framed', error: 'text-field-error', none: '' }

import type { AriaAttributes } from 'react'

export type FieldTone = 'default' | 'error' | 'none'

const INVALID: AriaAttributes['aria-invalid'][] = [true, 'true', 'grammar', 'spelling']

export const isInvalid = (ariaInvalid: AriaAttributes['aria-invalid']) => INVALID.includes(ariaInvalid)

interface FieldState {
  invalid: boolean
  variant?: string | undefined
  tone?: FieldTone | undefined
}

/** An error beats the plain variant, and the plain variant ignores a given tone. */
export function resolveFieldTone({ invalid, variant, tone = 'default' }: FieldState): FieldTone {
  if (invalid) return 'error'
  return variant === 'plain' ? 'none' : tone
}

type FieldValue = string | number | readonly string[] | undefined

interface CountedField {
  value?: FieldValue
  defaultValue?: FieldValue
  maxLength?: number | undefined
  warnLength?: number | undefined
}

export interface FieldCount {
  text: string
  level: 'normal' | 'near' | 'over'
}

/** Counts as `maxLength` of the native field does, so that the counter ends where typing ends. */
export function countField({ value, defaultValue, maxLength, warnLength }: CountedField): FieldCount {
  const length = String(value ?? defaultValue ?? '').length
  const over = maxLength !== undefined && length > maxLength
  const near = warnLength !== undefined && length >= warnLength
  return { text: maxLength === undefined ? `${length}` : `${length}/${maxLength}`, level: over ? 'over' : near ? 'near' : 'normal' }
}

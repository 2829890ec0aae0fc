/*
 * Renders a native text input in the kit's look, with an optional counter and suffix at its end.
 * The surrounding field and the input's own props first settle whether it is in error; that result
 * picks the tone, sets the ARIA attributes and colours the counter.
 */
import type { ComponentProps, ReactNode } from 'react'
import { classNames } from './class-names'
import { useFieldControl } from './field'
import { FieldCount } from './field-count'
import { countField, type FieldTone, resolveFieldTone } from './field-rules'
import { TEXT_FIELD_TONES, TEXT_FIELD_VARIANTS } from './text-field-look'

const SIZES = { sm: 'text-field-sm', md: 'text-field-md', lg: 'text-field-lg', xl: 'text-field-xl' }

export interface InputLook {
  variant?: keyof typeof TEXT_FIELD_VARIANTS | undefined
  size?: keyof typeof SIZES | undefined
  tone?: FieldTone | undefined
  className?: string | undefined
}

export function inputVariants({ variant = 'default', size = 'md', tone = 'default', className }: InputLook = {}): string {
  return classNames(TEXT_FIELD_VARIANTS[variant], SIZES[size], TEXT_FIELD_TONES[tone], className)
}

/**
 * The native numeric `size` is left out because the kit uses that name for its own scale.
 */
export interface InputProps extends Omit<ComponentProps<'input'>, 'size'>, Omit<InputLook, 'className'> {
  error?: boolean
  showCount?: boolean
  /** From this length on the counter stands out. */
  warnLength?: number
  suffix?: ReactNode
  containerClassName?: string
}

export function Input({
  variant,
  size,
  tone,
  error,
  showCount = false,
  warnLength,
  suffix,
  containerClassName,
  className,
  ...props
}: InputProps) {
  const { invalid, attributes } = useFieldControl({ ...props, error })
  const hasSuffix = Boolean(suffix)
  // Padding that keeps the text from running under the counter and suffix. It also decides the
  // structure: undefined means there is nothing to place at the end, so the bare input is returned
  // and `containerClassName` goes unused.
  const room = showCount && hasSuffix ? 'pr-24' : showCount ? 'pr-16' : hasSuffix ? 'pr-10' : undefined
  const look = inputVariants({ variant, size, tone: resolveFieldTone({ invalid, variant, tone }), className: classNames(room, className) })
  // `attributes` comes after `props` so that a detected error replaces the given `aria-invalid`;
  // an id or description of the caller's own survives, as `useFieldControl` prefers it.
  const input = <input data-slot="input" type="text" {...props} {...attributes} className={look} />
  if (!room) return input
  return (
    <span data-slot="input-root" className={classNames('input-root', containerClassName)}>
      {input}
      <span className="input-end">
        {showCount && <FieldCount slot="input-count" count={countField({ ...props, warnLength })} invalid={invalid} />}
        {hasSuffix && <span data-slot="input-suffix">{suffix}</span>}
      </span>
    </span>
  )
}

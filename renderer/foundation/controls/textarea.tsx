import type { ComponentProps } from 'react'
import { classNames } from './class-names'
import { useFieldControl } from './field'
import { FieldCount } from './field-count'
import { countField, type FieldTone, resolveFieldTone } from './field-rules'
import { TEXT_FIELD_TONES, TEXT_FIELD_VARIANTS } from './text-field-look'

const SIZES = { sm: 'text-area-sm', md: 'text-area-md', lg: 'text-area-lg' }

export interface TextareaLook {
  variant?: keyof typeof TEXT_FIELD_VARIANTS | undefined
  size?: keyof typeof SIZES | undefined
  tone?: FieldTone | undefined
  className?: string | undefined
}

export function textareaVariants({ variant = 'default', size = 'md', tone = 'default', className }: TextareaLook = {}): string {
  return classNames(TEXT_FIELD_VARIANTS[variant], 'text-area', SIZES[size], TEXT_FIELD_TONES[tone], className)
}

export interface TextareaProps extends ComponentProps<'textarea'>, Omit<TextareaLook, 'className'> {
  error?: boolean
  showCount?: boolean
  /** From this length on the counter stands out. */
  warnLength?: number
  containerClassName?: string
}

export function Textarea({
  variant,
  size,
  tone,
  error,
  showCount = false,
  warnLength,
  containerClassName,
  className,
  ...props
}: TextareaProps) {
  const { invalid, attributes } = useFieldControl({ ...props, error })
  const look = textareaVariants({ variant, size, tone: resolveFieldTone({ invalid, variant, tone }), className })
  const textarea = <textarea data-slot="textarea" {...props} {...attributes} className={look} />
  if (!showCount) return textarea
  return (
    <span data-slot="textarea-root" className={classNames('textarea-root', containerClassName)}>
      {textarea}
      <FieldCount slot="textarea-count" count={countField({ ...props, warnLength })} invalid={invalid} />
    </span>
  )
}

import type { ImageSize } from '#schema/generation/image-edit-layout'
import { isOneOf } from '#schema/record-reading'
import { Field, Select, SelectContent, SelectItem, SelectTrigger, SelectValue, Textarea } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'

interface ChoiceFieldProps<Choice> {
  label: string
  value: Choice | undefined
  choices: readonly Choice[]
  /** Without it a choice is its own name. */
  nameOf?: (choice: Choice) => string
  placeholder?: string
  hint?: string | false
  disabled: boolean
  onChange: (choice: Choice) => void
}

export function ChoiceField<Choice extends string>(props: ChoiceFieldProps<Choice>) {
  const { choices, nameOf = String } = props
  return (
    <Field label={props.label} hint={props.hint}>
      <Select
        value={isOneOf(choices, props.value) ? props.value : ''}
        disabled={props.disabled}
        onValueChange={(value) => isOneOf(choices, value) && props.onChange(value)}
      >
        <SelectTrigger className="w-full">
          <SelectValue placeholder={props.placeholder} />
        </SelectTrigger>
        <SelectContent>
          {choices.map((choice) => (
            <SelectItem key={choice} value={choice}>
              {nameOf(choice)}
            </SelectItem>
          ))}
        </SelectContent>
      </Select>
    </Field>
  )
}

export function OutputSize({ size }: { size: ImageSize | undefined }) {
  const { t } = useI18n()
  const pixels = size && { width: Math.round(size.width), height: Math.round(size.height) }
  return (
    <div>
      <span className="field-label">{t('canvas.imageEditor.crop.outputSize')}</span>
      <p className="flex h-8 items-center tabular-nums">
        {pixels ? interpolateMessage(t('canvas.imageEditor.crop.outputSizeValue'), pixels) : '—'}
      </p>
    </div>
  )
}

interface PromptFieldProps {
  operation: 'localEdit' | 'outpaint'
  value: string
  disabled: boolean
  onChange: (value: string) => void
}

export function PromptField({ operation, onChange, ...props }: PromptFieldProps) {
  const { t } = useI18n()
  return (
    <Field label={t(`canvas.imageEditor.${operation}.prompt`)}>
      <Textarea
        {...props}
        rows={2}
        className="min-h-0"
        placeholder={t(`canvas.imageEditor.${operation}.promptPlaceholder`)}
        onChange={(event) => onChange(event.target.value)}
      />
    </Field>
  )
}

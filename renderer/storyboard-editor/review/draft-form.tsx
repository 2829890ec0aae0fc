import { mergeJsonValue } from '#schema/canvas/merge-json-value'
import { type ReactElement, type ReactNode, useState } from 'react'
import { Button, Field, Select, SelectContent, SelectItem, SelectTrigger, SelectValue, Textarea } from '../../foundation/controls'
import { Popover, PopoverClose, PopoverContent, PopoverTrigger } from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'

interface DraftFormProps<Draft> {
  /** Shown as it is when the form opens. What others change afterwards leaves the draft alone, and stays unless the user changed the same. */
  value: Draft
  onCommit: (draft: Draft) => void
  children: (draft: Draft, change: (patch: Partial<Draft>) => void) => ReactNode
}

export interface DraftFormPopoverProps<Draft> extends DraftFormProps<Draft> {
  trigger: ReactElement
  title: string
  description: string
  disabled?: boolean
}

/** A form over a copy of a record. Only Save keeps what was typed. */
export function DraftFormPopover<Draft>({ trigger, title, description, disabled = false, ...form }: DraftFormPopoverProps<Draft>) {
  const [open, setOpen] = useState(false)
  if (open && disabled) setOpen(false)
  function commit(draft: Draft) {
    form.onCommit(draft)
    setOpen(false)
  }
  return (
    <Popover modal open={open} onOpenChange={setOpen}>
      <PopoverTrigger asChild disabled={disabled}>
        {trigger}
      </PopoverTrigger>
      <ReviewPanel title={title} description={description} align="start" className="w-176">
        <DraftForm {...form} onCommit={commit} />
      </ReviewPanel>
    </Popover>
  )
}

interface ReviewPanelProps {
  title: string
  description: string
  align: 'start' | 'end'
  className: string
  children: ReactNode
}

export function ReviewPanel({ title, description, align, className, children }: ReviewPanelProps) {
  return (
    <PopoverContent data-canvas-no-zoom="" aria-label={title} align={align} collisionPadding={16} className={`review-panel ${className}`}>
      <header>
        <h2 className="text-base font-semibold">{title}</h2>
        <p className="mt-1 text-xs text-fg-muted">{description}</p>
      </header>
      {children}
    </PopoverContent>
  )
}

function DraftForm<Draft>({ value, onCommit, children }: DraftFormProps<Draft>) {
  const { t } = useI18n()
  const [opened] = useState(value)
  const [draft, setDraft] = useState(value)
  return (
    <>
      <div className="review-panel-body grid grid-cols-2 gap-3">{children(draft, (patch) => setDraft({ ...draft, ...patch }))}</div>
      <footer>
        <PopoverClose asChild>
          <Button type="button" variant="secondary">
            {t('common.actions.cancel')}
          </Button>
        </PopoverClose>
        <Button type="button" onClick={() => onCommit(mergeJsonValue(opened, value, draft) as Draft)}>
          {t('common.actions.save')}
        </Button>
      </footer>
    </>
  )
}

interface FormFieldProps<Value> {
  label: string
  value: Value
  onChange: (value: Value) => void
}

export function TextField({ label, value, wide = false, onChange }: FormFieldProps<string> & { wide?: boolean }) {
  return (
    <Field label={label} className={wide ? 'col-span-2' : ''}>
      <Textarea size="sm" value={value} className="field-sizing-content" onChange={(event) => onChange(event.target.value)} />
    </Field>
  )
}

/** One entry a line. The text stays as it is typed, or no blank or line break could be added at its end. */
export function LinesField({ label, value, onChange }: FormFieldProps<string[]>) {
  const [typed, setTyped] = useState(value.join('\n'))
  function change(text: string) {
    setTyped(text)
    onChange(text.split('\n').flatMap((line) => line.trim() || []))
  }
  return <TextField wide label={label} value={typed} onChange={change} />
}

interface ChoiceFieldProps<Choice> extends FormFieldProps<Choice> {
  choices: readonly Choice[]
  labelOf: (choice: Choice) => string
}

export function ChoiceField<Choice extends string>({ label, value, choices, labelOf, onChange }: ChoiceFieldProps<Choice>) {
  return (
    <Field label={label}>
      <Select value={value} onValueChange={(chosen) => onChange(chosen as Choice)}>
        <SelectTrigger className="w-full">
          <SelectValue />
        </SelectTrigger>
        <SelectContent>
          {choices.map((choice) => (
            <SelectItem key={choice} value={choice}>
              {labelOf(choice)}
            </SelectItem>
          ))}
        </SelectContent>
      </Select>
    </Field>
  )
}

export function FormHeading({ children }: { children: string }) {
  return <h3 className="col-span-2 text-xs font-semibold text-fg not-first:mt-2">{children}</h3>
}

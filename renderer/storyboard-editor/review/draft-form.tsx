import { mergeJsonValue } from '#schema/canvas/merge-json-value'
import { isEqual } from '#schema/is-equal'
import { type ReactElement, type ReactNode, useState } from 'react'
import { Button, Field, Select, SelectContent, SelectItem, SelectTrigger, SelectValue, Textarea } from '../../foundation/controls'
import { Popover, PopoverContent, PopoverTrigger } from '../../foundation/overlays'
import { useUnsavedQuestion } from '../../foundation/overlays/use-unsaved-question'
import { useI18n } from '../../foundation/texts/i18n'

export interface DraftFormPopoverProps<Draft> {
  trigger: ReactElement
  title: string
  description: string
  /** It can't be opened, and one that is open waits with its Save. */
  disabled?: boolean
  /** Shown as it is when the form opens. What others change afterwards leaves the draft alone, and stays unless the user changed the same. */
  value: Draft
  onCommit: (draft: Draft) => void
  children: (draft: Draft, change: (patch: Partial<Draft>) => void) => ReactNode
}

/** A form over a copy of a record. Only Save keeps what was typed. */
export function DraftFormPopover<Draft>({
  trigger,
  title,
  description,
  disabled = false,
  value,
  onCommit,
  children,
}: DraftFormPopoverProps<Draft>) {
  const { t } = useI18n()
  const [edit, setEdit] = useState<{ opened: Draft; draft: Draft }>()
  const close = () => setEdit(undefined)
  const { leave, question } = useUnsavedQuestion(edit !== undefined && !isEqual(edit.draft, edit.opened), close)
  function save({ opened, draft }: { opened: Draft; draft: Draft }) {
    onCommit(mergeJsonValue(opened, value, draft) as Draft)
    close()
  }
  return (
    <Popover modal open={edit !== undefined} onOpenChange={(open) => (open ? setEdit({ opened: value, draft: value }) : leave())}>
      <PopoverTrigger asChild disabled={disabled}>
        {trigger}
      </PopoverTrigger>
      {edit && (
        <ReviewPanel title={title} description={description} align="start" className="w-176">
          <div className="review-panel-body grid grid-cols-2 gap-3">
            {children(edit.draft, (patch) => setEdit({ ...edit, draft: { ...edit.draft, ...patch } }))}
          </div>
          <footer>
            <Button type="button" variant="secondary" onClick={close}>
              {t('common.actions.cancel')}
            </Button>
            <Button type="button" disabled={disabled} onClick={() => save(edit)}>
              {t('common.actions.save')}
            </Button>
          </footer>
          {question}
        </ReviewPanel>
      )}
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

import { type AriaAttributes, createContext, type ReactNode, useContext, useId, useMemo } from 'react'
import { classNames } from './class-names'
import './field.css'
import { isInvalid } from './field-rules'

interface FieldContextValue {
  controlId: string
  messageId: string | undefined
  error: boolean
}

const FieldContext = createContext<FieldContextValue | null>(null)

export interface FieldProps {
  label: ReactNode
  /** A quiet line below the control; an error takes its place. */
  hint?: ReactNode
  error?: ReactNode
  className?: string
  /** One control of this kit: an input, a text area or a select. */
  children: ReactNode
}

/** A control with its label above and its hint or error below, tied together for assistive technology. */
export function Field({ label, hint, error, className, children }: FieldProps) {
  const id = useId()
  const message = error || hint
  const hasMessage = Boolean(message)
  const hasError = Boolean(error)
  const field = useMemo(
    () => ({ controlId: `${id}control`, messageId: hasMessage ? `${id}message` : undefined, error: hasError }),
    [id, hasMessage, hasError],
  )
  return (
    <div data-slot="field" className={classNames('min-w-0', className)}>
      <label htmlFor={field.controlId} className="field-label">
        {label}
      </label>
      <FieldContext value={field}>{children}</FieldContext>
      {hasMessage && (
        <p id={field.messageId} className="field-message" data-error={hasError || undefined} role={hasError ? 'alert' : undefined}>
          {message}
        </p>
      )}
    </div>
  )
}

interface ControlState {
  error?: boolean | undefined
  id?: string | undefined
  'aria-describedby'?: string | undefined
  'aria-invalid'?: AriaAttributes['aria-invalid']
}

/** Whether a control is in error, and the attributes that tie it to the field around it. */
export function useFieldControl({ error, id, 'aria-describedby': describedBy, 'aria-invalid': ariaInvalid }: ControlState) {
  const field = useContext(FieldContext)
  const invalid = error || field?.error || isInvalid(ariaInvalid)
  return {
    invalid,
    attributes: {
      id: id ?? field?.controlId,
      'aria-describedby': describedBy ?? field?.messageId,
      'aria-invalid': invalid || ariaInvalid,
    },
  }
}

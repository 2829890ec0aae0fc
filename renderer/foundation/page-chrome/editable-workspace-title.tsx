import { Check, Pencil } from 'lucide-react'
import { type SyntheticEvent, useEffect, useEffectEvent, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { Button, classNames, Input } from '../controls'
import { CutText } from './cut-text'
import './editable-workspace-title.css'

export interface EditableWorkspaceTitleProps {
  value: string
  labels: { edit: string; confirm: string }
  /** One line with an ellipsis; otherwise the name wraps. */
  truncate?: boolean
  editable?: boolean
  /** Every new value starts editing, so that a menu can ask for it. */
  editRequestKey?: string | number | null | undefined
  maxLength?: number | undefined
  /** Gets the trimmed name; false refuses it. */
  validate?: ((name: string) => boolean) | undefined
  onInvalid?: (() => void) | undefined
  /** Settles when the name is saved. Reports its own failures; the field then stays open with what was typed. */
  onRename: (name: string) => Promise<unknown>
  className?: string | undefined
}

/** A name that can be changed in place, after a double click or with its button. Only Enter and the check mark save it. */
export function EditableWorkspaceTitle({
  value,
  labels,
  truncate = true,
  editable = true,
  editRequestKey,
  maxLength,
  validate,
  onInvalid,
  onRename,
  className,
}: EditableWorkspaceTitleProps) {
  const [editing, setEditing] = useState(false)
  const [text, setText] = useState(value)
  const [invalid, setInvalid] = useState(false)
  const [saving, setSaving] = useState(false)
  const [seenRequest, setSeenRequest] = useState(editRequestKey)
  const formRef = useRef<HTMLFormElement>(null)
  const inputRef = useRef<HTMLInputElement>(null)

  function startEditing() {
    setText(value)
    setInvalid(false)
    setEditing(true)
  }

  if (editRequestKey !== undefined && editRequestKey !== null && editRequestKey !== seenRequest) {
    setSeenRequest(editRequestKey)
    if (editable && !saving) startEditing()
  }

  function cancel() {
    if (!saving) setEditing(false)
  }

  async function commit() {
    const name = text.trim()
    if (saving) return
    if (!name || name === value) return cancel()
    if (validate && !validate(name)) {
      setInvalid(true)
      inputRef.current?.focus()
      onInvalid?.()
      return
    }
    setSaving(true)
    try {
      await onRename(name)
      setEditing(false)
      setSaving(false)
    } catch {
      // The caller has told the user.
      flushSync(() => setSaving(false))
      // The field lost the focus when it was locked.
      if (document.activeElement === document.body) inputRef.current?.focus()
    }
  }

  const cancelFromOutside = useEffectEvent((event: Event) => {
    if (!formRef.current?.contains(event.target as Node)) cancel()
  })
  const cancelOnEscape = useEffectEvent((event: KeyboardEvent) => {
    // The Escape that ends a Chinese or Japanese composition belongs to the input method.
    if (event.key !== 'Escape' || event.isComposing || !formRef.current?.contains(event.target as Node)) return
    event.preventDefault()
    event.stopPropagation()
    cancel()
  })

  useEffect(() => {
    if (!editing) return
    const frame = requestAnimationFrame(() => inputRef.current?.select())
    const listening = new AbortController()
    const early = { capture: true, signal: listening.signal }
    document.addEventListener('pointerdown', (event) => cancelFromOutside(event), early)
    // At the window, before a dialog around the title takes Escape for itself.
    window.addEventListener('keydown', (event) => cancelOnEscape(event), early)
    return () => {
      cancelAnimationFrame(frame)
      listening.abort()
    }
  }, [editing])

  if (!editing) {
    return (
      <div
        data-slot="editable-title"
        data-truncate={truncate || undefined}
        className={classNames('editable-title', className)}
        onDoubleClick={(event) => {
          if (!editable) return
          event.stopPropagation()
          startEditing()
        }}
      >
        {truncate ? <CutText className="flex-1">{value}</CutText> : <span className="min-w-0 flex-1 wrap-anywhere">{value}</span>}
        <Button
          type="button"
          variant="ghost"
          size="iconSm"
          aria-label={labels.edit}
          disabled={!editable}
          className="editable-title-edit"
          {...keepFromBelow}
          onClick={(event) => {
            event.stopPropagation()
            startEditing()
          }}
        >
          <Pencil size={14} />
        </Button>
      </div>
    )
  }
  return (
    <form
      ref={formRef}
      data-slot="editable-title"
      className={classNames('editable-title', className)}
      {...keepFromBelow}
      onBlur={(event) => {
        if (!event.currentTarget.contains(event.relatedTarget)) cancel()
      }}
      onSubmit={(event) => {
        event.preventDefault()
        event.stopPropagation()
        void commit()
      }}
    >
      <Input
        ref={inputRef}
        size="sm"
        className="editable-title-field"
        aria-label={labels.edit}
        value={text}
        maxLength={maxLength}
        error={invalid}
        disabled={saving}
        onChange={(event) => {
          setText(event.target.value)
          setInvalid(false)
        }}
      />
      <Button type="submit" variant="ghost" size="iconSm" aria-label={labels.confirm} loading={saving}>
        {!saving && <Check />}
      </Button>
    </form>
  )
}

const stop = (event: SyntheticEvent) => event.stopPropagation()

/** The card, row or canvas below shall start no selection, drag or opening of its own. */
const keepFromBelow = { onPointerDown: stop, onClick: stop, onDoubleClick: stop }

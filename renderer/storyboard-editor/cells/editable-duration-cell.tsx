import { formatScriptDurationSeconds } from '#schema/scripts/script-duration'
import { Input } from '../../foundation/controls'
import { isComposingKey, useCellEditing } from './use-cell-editing'

export interface EditableDurationCellProps {
  /** Names the editor. */
  label: string
  /** Seconds. */
  value: number
  disabled: boolean
  onCommit: (seconds: number) => void
}

export function EditableDurationCell({ label, value, disabled, onCommit }: EditableDurationCellProps) {
  const { isEditing, viewRef, start, end } = useCellEditing(disabled)
  const shown = formatScriptDurationSeconds(value)
  if (!isEditing) {
    return (
      <button ref={viewRef} type="button" disabled={disabled} className="shot-cell whitespace-nowrap tabular-nums" onClick={start}>
        {shown}s
      </button>
    )
  }

  /** A stored value may be shorter or finer than what can be typed, and a click in and out must leave it so. */
  function commit(draft: string) {
    if (draft === shown || draft.trim() === '' || !Number.isFinite(Number(draft))) return
    onCommit(Math.max(1, Number(formatScriptDurationSeconds(Number(draft)))))
  }
  return (
    <Input
      key={shown}
      autoFocus
      type="number"
      size="sm"
      min={1}
      step={0.1}
      aria-label={label}
      defaultValue={shown}
      className="shot-cell-editor"
      onFocus={({ target }) => target.select()}
      onBlur={({ target }) => end('blur', () => commit(target.value))}
      onKeyDown={(event) => {
        const { key, currentTarget, nativeEvent } = event
        if (isComposingKey(nativeEvent) || (key !== 'Enter' && key !== 'Escape')) return
        event.preventDefault()
        end('key', () => key === 'Enter' && commit(currentTarget.value))
      }}
    />
  )
}

import { useState } from 'react'
import { formatScriptDurationSeconds } from '#schema/scripts/craft/script-duration'
import { NumberInput, readNumber } from '../../foundation/controls'
import { useDialogText } from '../use-dialog-text'
import { readTabKey, useCellEditing } from './use-cell-editing'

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
  const text = useDialogText()
  const [typed, setTyped] = useState<string>()
  function begin() {
    setTyped(undefined)
    start()
  }
  if (!isEditing) {
    return (
      <button ref={viewRef} type="button" disabled={disabled} className="shot-cell whitespace-nowrap tabular-nums" onClick={begin}>
        {text('seconds', { count: shown })}
      </button>
    )
  }

  /** A stored value may be shorter or finer than what can be typed, and a click in and out must leave it so. */
  function commit() {
    const seconds = typed === shown ? undefined : readNumber(typed)
    if (seconds !== undefined) onCommit(Math.max(1, Number(formatScriptDurationSeconds(seconds))))
  }
  return (
    <NumberInput
      key={shown}
      autoFocus
      size="sm"
      min={1}
      step={0.1}
      aria-label={label}
      value={typed ?? shown}
      className="shot-cell-editor"
      onFocus={({ target }) => target.select()}
      onType={setTyped}
      onStep={(seconds) => setTyped(String(seconds))}
      showsArrows={false}
      onBlur={() => end('blur', commit)}
      onKeyDown={(event) => {
        const tab = readTabKey(event)
        if (!tab && event.key !== 'Enter' && event.key !== 'Escape') return
        event.preventDefault()
        end(tab ?? 'key', () => event.key !== 'Escape' && commit())
      }}
    />
  )
}

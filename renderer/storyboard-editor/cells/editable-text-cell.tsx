import { useRef, useState } from 'react'
import type { AssetMentionOption, AssetMentionReference } from '#schema/prompts/asset-mentions'
import { AssetMentionEditor, AssetMentionText } from '../../asset-controls'
import { Textarea } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { isComposingKey, useCellEditing } from './use-cell-editing'

export interface EditableTextCellProps {
  /** Names the editor. */
  label: string
  value: string | undefined
  disabled: boolean
  /** Mentions are on when there is something to mention. */
  mentionOptions?: readonly AssetMentionOption[] | undefined
  /** The trimmed text, and only when it has changed. */
  onCommit: (text: string, references: AssetMentionReference[] | undefined) => void
}

export function EditableTextCell({ label, value = '', disabled, mentionOptions, onCommit }: EditableTextCellProps) {
  const { t } = useI18n()
  const { isEditing, viewRef, start, end } = useCellEditing(disabled)
  const options = mentionOptions?.length ? mentionOptions : undefined
  if (isEditing) {
    const finish: TextEditorProps['onEnd'] = (by, draft) => {
      const text = draft?.text.trim()
      end(by, () => text !== undefined && text !== value.trim() && onCommit(text, draft?.references))
    }
    // A text that changes elsewhere meanwhile replaces the draft.
    return <TextEditor key={value} label={label} value={value} options={options} onEnd={finish} />
  }
  return (
    <button ref={viewRef} type="button" disabled={disabled} className="shot-cell" onClick={start}>
      {!value ? (
        <span className="text-fg-muted">{t('canvas.scriptDialog.emptyValue')}</span>
      ) : options ? (
        <AssetMentionText value={value} options={options} unresolvedTitle={t('canvas.references.unresolvedMentionTitle')} />
      ) : (
        value
      )}
    </button>
  )
}

interface Draft {
  text: string
  references?: AssetMentionReference[]
}

interface TextEditorProps {
  label: string
  value: string
  options: readonly AssetMentionOption[] | undefined
  /** Without a draft the edit was cancelled. */
  onEnd: (by: 'key' | 'blur', draft?: Draft) => void
}

function TextEditor({ label, value, options, onEnd }: TextEditorProps) {
  const { t } = useI18n()
  const [text, setText] = useState(value)
  // The mention editor may report a change and a key before React has drawn either.
  const draft = useRef<Draft>({ text: value })
  function change(next: Draft) {
    draft.current = next
    setText(next.text)
  }
  function handleKey(event: KeyboardEvent) {
    const commits = event.key === 'Enter' && (event.ctrlKey || event.metaKey)
    if (isComposingKey(event) || !(commits || event.key === 'Escape')) return
    event.preventDefault()
    onEnd('key', commits ? draft.current : undefined)
  }

  if (!options) {
    return (
      <Textarea
        autoFocus
        size="sm"
        aria-label={label}
        value={text}
        className="shot-cell-editor"
        onFocus={({ target }) => target.setSelectionRange(text.length, text.length)}
        onChange={(event) => change({ text: event.target.value })}
        onKeyDown={(event) => handleKey(event.nativeEvent)}
        onBlur={() => onEnd('blur', draft.current)}
      />
    )
  }
  return (
    <AssetMentionEditor
      autoFocus
      size="sm"
      ariaLabel={label}
      value={text}
      options={options}
      emptyLabel={t('canvas.scriptDialog.mentions.empty')}
      className="shot-cell-editor"
      minHeightClassName="min-h-0"
      onChange={(typed, references) => change({ text: typed, references })}
      onKeyDown={handleKey}
      onBlur={(typed, references) => onEnd('blur', { text: typed, references })}
    />
  )
}

import { useRef, useState } from 'react'
import type { AssetMentionOption, AssetMentionReference } from '#schema/prompts/mentions/asset-mentions'
import { AssetMentionEditor, AssetMentionText } from '../../asset-controls'
import { isComposingKey } from '../../foundation/composing-key'
import { Button, Textarea } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { useBeforeLeaving } from '../../foundation/use-before-leaving'
import { findUnsavedText, keepUnsavedText } from '../unsaved-texts'
import { type CellExit, readTabKey, useCellEditing } from './use-cell-editing'

export interface EditableTextCellProps {
  /** Names the editor. */
  label: string
  /** No other cell has it. What is typed here is kept under it until the user leaves the cell, also through a crash. */
  field: string
  value: string | undefined
  disabled: boolean
  /** Mentions are on when there is something to mention. */
  mentionOptions?: readonly AssetMentionOption[] | undefined
  /** The trimmed text, and only when it has changed. */
  onCommit: (text: string, references: AssetMentionReference[] | undefined) => void
}

export function EditableTextCell({ label, field, value = '', disabled, mentionOptions, onCommit }: EditableTextCellProps) {
  const { t } = useI18n()
  const { isEditing, viewRef, start, end } = useCellEditing(disabled, () => findUnsavedText(field) !== undefined)
  const options = mentionOptions?.length ? mentionOptions : undefined
  if (isEditing) {
    const finish: TextEditorProps['onEnd'] = (by, draft) => {
      const text = draft?.text.trim()
      const isEdited = text !== undefined && text !== value.trim() && text !== draft?.base.trim()
      end(by, () => {
        if (isEdited) onCommit(text, draft?.references)
        keepUnsavedText(field)
      })
    }
    return <TextEditor label={label} field={field} value={value} options={options} onEnd={finish} />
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
  /** What the edit began with. */
  base: string
  references?: AssetMentionReference[]
}

interface TextEditorProps {
  label: string
  field: string
  value: string
  options: readonly AssetMentionOption[] | undefined
  /** Without a draft the edit was cancelled. */
  onEnd: (by: CellExit, draft?: Draft) => void
}

function TextEditor({ label, field, value, options, onEnd }: TextEditorProps) {
  const { t } = useI18n()
  const [begun] = useState(() => findUnsavedText(field) ?? { text: value, begunWith: value, references: undefined })
  const { begunWith: base } = begun
  const [text, setText] = useState(begun.text)
  // The mention editor may report a change and a key before React has drawn either.
  const draft = useRef<Draft>({ text, base, ...(options && begun.references && { references: begun.references }) })
  function change(next: Omit<Draft, 'base'>) {
    draft.current = { ...next, base }
    keepUnsavedText(field, next.text === base ? undefined : { text: next.text, references: next.references ?? [], begunWith: base })
    setText(next.text)
  }
  // The window closes over an open cell as if the user had left that.
  useBeforeLeaving(() => {
    onEnd('blur', draft.current)
    return false
  })
  function handleKey(event: KeyboardEvent) {
    const tab = readTabKey(event)
    const commits = tab !== undefined || (event.key === 'Enter' && (event.ctrlKey || event.metaKey))
    if (isComposingKey(event) || !(commits || event.key === 'Escape')) return
    event.preventDefault()
    onEnd(tab ?? 'key', commits ? draft.current : undefined)
  }

  /** Somebody else has written here meanwhile. What the user types stays, and takes the place of that, unless the user lets go of it. */
  const otherText = value !== base && value.trim() !== text.trim() && (
    <div className="mt-2 grid gap-1 rounded-md bg-card3 p-2 text-xs" onMouseDown={(event) => event.preventDefault()}>
      <span className="text-fg-muted">{t('canvas.scriptDialog.changedMeanwhile')}</span>
      <span className="line-clamp-3">{value || t('canvas.scriptDialog.emptyValue')}</span>
      <Button type="button" variant="secondary" size="sm" className="justify-self-start" onClick={() => onEnd('key')}>
        {t('canvas.scriptDialog.takeOtherText')}
      </Button>
    </div>
  )

  if (!options) {
    return (
      <>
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
        {otherText}
      </>
    )
  }
  return (
    <>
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
        onBlur={(typed, references) => onEnd('blur', { text: typed, references, base })}
      />
      {otherText}
    </>
  )
}

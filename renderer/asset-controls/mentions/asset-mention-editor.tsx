import { type InitialConfigType, LexicalComposer } from '@lexical/react/LexicalComposer'
import { useLexicalComposerContext } from '@lexical/react/LexicalComposerContext'
import { ContentEditable } from '@lexical/react/LexicalContentEditable'
import { LexicalErrorBoundary } from '@lexical/react/LexicalErrorBoundary'
import { HistoryPlugin } from '@lexical/react/LexicalHistoryPlugin'
import { PlainTextPlugin } from '@lexical/react/LexicalPlainTextPlugin'
import { type ReactNode, type Ref, useEffect, useImperativeHandle, useLayoutEffect, useState } from 'react'
import { classNames, type TextareaProps, textareaVariants } from '../../foundation/controls'
import { useLasting } from '../../foundation/use-lasting'
import { AssetMentionMenu } from './asset-mention-menu'
import { $fillDocument } from './mention-document'
import { type AssetMentionInsertionHandle, MentionField, type MentionFieldHost } from './mention-field'
import { AssetMentionNode } from './mention-node'
import { markUnresolvedMentions } from './unresolved-highlight'
import './mentions.css'

export interface AssetMentionEditorProps extends MentionFieldHost, Pick<TextareaProps, 'variant' | 'size' | 'tone'> {
  /** The plain prompt. One that somebody else sets while the user types shows when the field is left. */
  value: string
  /** Empty while the field is disabled. */
  insertionRef?: Ref<AssetMentionInsertionHandle | null>
  /** Chips stay as they were inserted, for options that come and go. */
  preserveEditorOnOptionsChange?: boolean
  disabled?: boolean
  autoFocus?: boolean
  placeholder?: ReactNode
  /** Shown by the menu when no option fits. */
  emptyLabel: string
  ariaLabel: string
  error?: unknown
  /** For the frame, which scrolls when it is given a height. */
  className?: string
  contentClassName?: string
  minHeightClassName?: string
  placeholderClassName?: string
}

/** A prompt field in which "@" names assets. Key it by what it edits, so that each prompt has its own undo steps. */
export function AssetMentionEditor(props: AssetMentionEditorProps) {
  const { value, options, disabled = false, variant, size = 'md', tone, error, minHeightClassName = 'min-h-20' } = props
  const [config] = useState(
    (): InitialConfigType => ({
      namespace: 'asset-mention-editor',
      nodes: [AssetMentionNode],
      editable: !disabled,
      editorState: () => $fillDocument(value, options),
      onError(cause) {
        throw cause
      },
    }),
  )
  const look = textareaVariants({ variant, size, tone: error ? 'error' : variant === 'plain' ? 'none' : tone })
  return (
    <LexicalComposer initialConfig={config}>
      <div aria-disabled={disabled || undefined} className={classNames(look, 'mention-field', props.className)}>
        <PlainTextPlugin
          contentEditable={
            <ContentEditable
              aria-label={props.ariaLabel}
              aria-multiline
              aria-invalid={Boolean(error)}
              spellCheck={false}
              className={classNames('mention-field-text', minHeightClassName, props.contentClassName)}
            />
          }
          placeholder={
            <div aria-hidden className={classNames('mention-field-placeholder', props.placeholderClassName)}>
              {props.placeholder}
            </div>
          }
          ErrorBoundary={LexicalErrorBoundary}
        />
      </div>
      <HistoryPlugin />
      <HostConnection {...props} />
      {!disabled && <AssetMentionMenu options={options} emptyLabel={props.emptyLabel} exclusiveStyles={props.exclusiveStyles ?? true} />}
    </LexicalComposer>
  )
}

function HostConnection(props: AssetMentionEditorProps) {
  const { value, options, insertionRef, disabled = false, autoFocus = false, preserveEditorOnOptionsChange = false } = props
  const [editor] = useLexicalComposerContext()
  const [field] = useState(() => new MentionField(editor, props))
  useLayoutEffect(() => field.setHost(props))
  useEffect(() => field.start(), [field])
  useEffect(() => markUnresolvedMentions(editor, options), [editor, options])
  useImperativeHandle<AssetMentionInsertionHandle | null, MentionField | null>(insertionRef, () => (disabled ? null : field), [
    field,
    disabled,
  ])
  useEffect(() => editor.setEditable(!disabled), [editor, disabled])

  // The editor draws its chips synchronously, which React doesn't allow from inside an effect.
  useEffect(() => queueMicrotask(() => field.showValue(value)), [field, value, disabled])
  const lastingOptions = useLasting(options)
  useEffect(() => {
    if (!preserveEditorOnOptionsChange) queueMicrotask(() => field.matchOptions())
  }, [field, lastingOptions, preserveEditorOnOptionsChange])

  useEffect(() => {
    if (!autoFocus || disabled) return
    // A dialog that opens with the field places its own focus first.
    const frame = requestAnimationFrame(() => field.open())
    return () => cancelAnimationFrame(frame)
  }, [field, autoFocus, disabled])
  return null
}

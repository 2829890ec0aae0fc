import { LexicalComposer } from '@lexical/react/LexicalComposer'
import { useLexicalComposerContext } from '@lexical/react/LexicalComposerContext'
import { ContentEditable } from '@lexical/react/LexicalContentEditable'
import { LexicalErrorBoundary } from '@lexical/react/LexicalErrorBoundary'
import { HistoryPlugin } from '@lexical/react/LexicalHistoryPlugin'
import { PlainTextPlugin } from '@lexical/react/LexicalPlainTextPlugin'
import {
  CLEAR_HISTORY_COMMAND,
  COMMAND_PRIORITY_LOW,
  COMPOSITION_END_TAG,
  type LexicalEditor,
  mergeRegister,
  REDO_COMMAND,
  UNDO_COMMAND,
} from 'lexical'
import { type FocusEvent, type KeyboardEvent, type SyntheticEvent, useEffect, useEffectEvent, useRef } from 'react'
import { keepUndoFromComposing } from '../../foundation/composing'
import { classNames } from '../../foundation/controls'
import { carryTyping, keepCaret } from '../../foundation/keep-caret'
import { keepLinesApart, readEditorText, replaceEditorText, toLines } from '../../foundation/text-lines'
import './text-node.css'

export interface TextNodeEditorProps {
  /** Differs between editors. */
  namespace: string
  value: string
  /** Shown while there is no text, and the accessible name. */
  placeholder: string
  className?: string
  /** Gets the whole text after every change, but no half-typed characters of an input method. */
  onChange: (text: string) => void
  /** Goes back in what was typed before another writer changed the text, or forth. */
  onStep: (direction: 'undo' | 'redo') => void
  onBlur?: (() => void) | undefined
  /** The user is done, and wants the keyboard back for what is around the text. */
  onEscape?: (() => void) | undefined
}

/** Writes plain text. It has the keyboard as soon as it is there. */
export function TextNodeEditor({ namespace, value, placeholder, className, onChange, onStep, onBlur, onEscape }: TextNodeEditorProps) {
  const leave = ({ key, nativeEvent }: KeyboardEvent) => key === 'Escape' && !nativeEvent.isComposing && onEscape?.()
  return (
    <LexicalComposer
      initialConfig={{ namespace, theme: { paragraph: 'node-text-line' }, editorState: () => replaceEditorText(value), onError }}
    >
      <div
        className={classNames('node-text', className)}
        {...keepFromCanvas}
        onKeyDown={leave}
        onBlur={(event) => hasLeft(event) && onBlur?.()}
      >
        <PlainTextPlugin
          contentEditable={
            <ContentEditable
              className="node-text-content"
              data-titled={startsWithTitle(value) || undefined}
              aria-label={placeholder}
              aria-placeholder={placeholder}
              placeholder={<div className="node-text-placeholder">{placeholder}</div>}
            />
          }
          ErrorBoundary={LexicalErrorBoundary}
        />
      </div>
      <HistoryPlugin />
      <ExternalTextValuePlugin value={value} onChange={onChange} onStep={onStep} />
      <TextEditorAutoFocusPlugin />
    </LexicalComposer>
  )
}

/** A heading, as stories and chapters have one: a short first line with more below it. */
export function startsWithTitle(text: string): boolean {
  const [title = '', ...rest] = toLines(text.slice(0, 400))
  return (
    title.trim() !== '' &&
    title.length <= 40 &&
    !/[.,;:!?。，、；：！？…]$/.test(title.trimEnd()) &&
    rest.some((line) => line.trim() !== '')
  )
}

/** Hands the text over in both directions. What an input method is still composing is left alone. */
function ExternalTextValuePlugin({ value: stored, onChange, onStep }: Pick<TextNodeEditorProps, 'value' | 'onChange' | 'onStep'>) {
  // With the editor's line ends, or merely showing a text from Windows would count as an edit.
  const value = toLines(stored).join('\n')
  const [editor] = useLexicalComposerContext()
  const agreed = useRef(value)
  /** Another writer changed the text while a word was being composed. */
  const isChanged = useRef(false)
  /** Nothing was typed since another writer changed the text: the editor has no undo of its own. */
  const hasNoHistory = useRef(false)

  function show(from: string, to: string) {
    agreed.current = to
    hasNoHistory.current = true
    // The editor's own undo must not take back what others wrote.
    editor.update(() => keepCaret(from, to, () => replaceEditorText(to)), {
      onUpdate: () => editor.dispatchCommand(CLEAR_HISTORY_COMMAND, undefined),
    })
  }

  const send = useEffectEvent(() => {
    const typed = readEditorText(editor)
    if (editor.isComposing() || typed === agreed.current) return false
    const text = isChanged.current ? carryTyping(agreed.current, typed, value) : typed
    isChanged.current = false
    if (text === typed) {
      agreed.current = text
      hasNoHistory.current = false
    } else show(typed, text)
    if (text !== value) onChange(text)
    return true
  })
  const receive = useEffectEvent(() => {
    isChanged.current = editor.isComposing() && value !== agreed.current
    const text = readEditorText(editor)
    if (!editor.isComposing() && text !== value) show(text, value)
  })

  const step = useEffectEvent((direction: 'undo' | 'redo') => {
    if (hasNoHistory.current) onStep(direction)
    return hasNoHistory.current
  })

  useEffect(() => {
    const stopListening = editor.registerUpdateListener(({ dirtyElements, dirtyLeaves, tags }) => {
      if (dirtyElements.size + dirtyLeaves.size > 0 && !send() && tags.has(COMPOSITION_END_TAG)) receive()
    })
    return mergeRegister(
      stopListening,
      keepLinesApart(editor),
      keepUndoFromComposing(editor),
      editor.registerCommand(UNDO_COMMAND, () => step('undo'), COMMAND_PRIORITY_LOW),
      editor.registerCommand(REDO_COMMAND, () => step('redo'), COMMAND_PRIORITY_LOW),
    )
  }, [editor])
  // Undo on the canvas, or another writer.
  useEffect(() => receive(), [value])
  return null
}

function TextEditorAutoFocusPlugin() {
  const [editor] = useLexicalComposerContext()
  useEffect(() => {
    const frame = requestAnimationFrame(() => editor.focus(undefined, { defaultSelection: startsAtTop(editor) ? 'rootStart' : 'rootEnd' }))
    return () => cancelAnimationFrame(frame)
  }, [editor])
  return null
}

/** A text that doesn't fit into its card is opened to be read, a shorter one where it goes on. */
function startsAtTop(editor: LexicalEditor): boolean {
  const { scrollHeight = 0, clientHeight = 0 } = editor.getRootElement() ?? {}
  return scrollHeight > clientHeight
}

function onError(error: Error) {
  throw error
}

/** A window that goes to the background takes the focus along and brings it back. */
const hasLeft = ({ target }: FocusEvent) => document.activeElement !== target

const stop = (event: SyntheticEvent) => event.stopPropagation()

/** Selecting text neither drags nor selects the node, and its menu is that of the text. */
const keepFromCanvas = { onPointerDown: stop, onMouseDown: stop, onDoubleClick: stop, onContextMenu: stop }

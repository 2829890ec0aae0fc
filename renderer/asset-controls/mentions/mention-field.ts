import {
  $getNearestNodeFromDOMNode,
  $getNodeByKey,
  $getRoot,
  $getSelection,
  $isRangeSelection,
  $setSelection,
  CLICK_COMMAND,
  COMMAND_PRIORITY_LOW,
  HISTORY_MERGE_TAG,
  HISTORY_PUSH_TAG,
  KEY_DOWN_COMMAND,
  type LexicalEditor,
  mergeRegister,
  type RangeSelection,
  SKIP_DOM_SELECTION_TAG,
} from 'lexical'
import { isEqual } from '#schema/is-equal'
import { type AssetMentionOption, type AssetMentionReference, resolveAssetMentionSnapshot } from '#schema/prompts/mentions/asset-mentions'
import { keepUndoFromComposing } from '../../foundation/composing'
import { keepCaret } from '../../foundation/keep-caret'
import { keepLinesApart } from '../../foundation/text-lines'
import {
  $fillDocument,
  $insertAssetMentionAtSelection,
  $matchChipsToOptions,
  $readAssetMentionSnapshot,
  $removeAssetMentions,
  $removeDanglingTriggers,
} from './mention-document'
import { $readTypedMentionNode } from './mention-query'

export interface MentionFieldHost {
  /** In the order of the menu. */
  options: readonly AssetMentionOption[]
  /** At most one style is mentioned. On unless said otherwise. */
  exclusiveStyles?: boolean
  /**
   * Only for what the user changed, never for a value that the host set. `unseen` is such a value that was waiting for the user to leave: the
   * text takes its place.
   */
  onChange: (text: string, references: AssetMentionReference[], unseen?: string) => void
  onBlur?: (text: string, references: AssetMentionReference[]) => void
  /** For the keys that the menu and an input method leave. Preventing the default keeps a key from the field. */
  onKeyDown?: (event: KeyboardEvent) => void
}

/** For a reference strip beside the field. */
export interface AssetMentionInsertionHandle {
  focus(): void
  /** At the caret, or where it last was. */
  insertMention(option: AssetMentionOption): void
  removeMentions(id: string, windowId?: string): void
}

/** A press on a button beside the field may still want the "@". */
const TRIGGER_CLEANUP_MS = 80

/** Keeps an editor and the plain text of its host in step. */
export class MentionField implements AssetMentionInsertionHandle {
  readonly #editor: LexicalEditor
  #host: MentionFieldHost
  /** Reported, and not yet come back as the value. A host may lag behind the typing. */
  #underWay: string[] = []
  /** A value from outside that came while the user was typing waits until they leave the field. */
  #pendingValue: string | undefined
  #lastSelection: RangeSelection | undefined
  #isFollowingHost = false

  constructor(editor: LexicalEditor, host: MentionFieldHost) {
    this.#editor = editor
    this.#host = host
  }

  setHost(host: MentionFieldHost): void {
    this.#host = host
  }

  /** Answers how to stop. */
  start(): () => void {
    const editor = this.#editor
    let cleanup: ReturnType<typeof setTimeout> | undefined
    const leave = () => {
      this.#leave()
      clearTimeout(cleanup)
      cleanup = setTimeout(() => editor.isEditable() && this.#update($removeDanglingTriggers, HISTORY_MERGE_TAG), TRIGGER_CLEANUP_MS)
    }
    const press = (event: KeyboardEvent) => {
      if (!event.isComposing) this.#host.onKeyDown?.(event)
      return event.defaultPrevented
    }
    return mergeRegister(
      keepLinesApart(editor),
      keepUndoFromComposing(editor),
      editor.registerCommand(KEY_DOWN_COMMAND, press, COMMAND_PRIORITY_LOW),
      editor.registerCommand(CLICK_COMMAND, $placeCaretBesideChip, COMMAND_PRIORITY_LOW),
      editor.registerRootListener((root) => {
        root?.addEventListener('blur', leave)
        return () => root?.removeEventListener('blur', leave)
      }),
      editor.registerUpdateListener(({ editorState, prevEditorState }) => {
        const selection = editorState.read($getSelection)
        if ($isRangeSelection(selection) && this.#hasFocus()) this.#lastSelection = selection.clone()
        if (this.#isFollowingHost || prevEditorState.isEmpty()) return
        if (!isEqual(editorState.read($readAssetMentionSnapshot), prevEditorState.read($readAssetMentionSnapshot))) this.#report()
      }),
      () => clearTimeout(cleanup),
    )
  }

  showValue(value: string): void {
    const isTyping = this.#underWay.length > 0 || this.#editor.isComposing()
    const echo = this.#underWay.indexOf(value)
    this.#underWay = echo < 0 ? [] : this.#underWay.slice(echo + 1)
    this.#pendingValue = undefined
    const { text } = this.#read()
    if (echo >= 0 || value === text) return
    const $show = () => $fillDocument(value, this.#host.options)
    const isEdited = this.#hasFocus() && this.#editor.isEditable()
    if (isEdited && isTyping) this.#pendingValue = value
    else this.#followHost(isEdited ? () => keepCaret(text, value, $show) : $show, HISTORY_PUSH_TAG)
  }

  matchOptions(): void {
    // An input method loses its text when the document changes below it. Mentions count as plain text, too.
    if (this.#editor.isComposing()) return
    const $typing = () => (this.#hasFocus() ? $readTypedMentionNode() : undefined)
    this.#followHost(() => $matchChipsToOptions(this.#host.options, $typing()), HISTORY_MERGE_TAG)
  }

  focus(): void {
    this.#editor.update(() => this.#$restoreSelection(), { discrete: true })
    this.#editor.getRootElement()?.focus({ preventScroll: true })
  }

  /** A text that doesn't fit is opened to be read, a shorter one where it goes on, and one that was left for a moment where it was left. */
  open(): void {
    const frame = this.#editor.getRootElement()?.parentElement
    if (!this.#lastSelection && frame && frame.scrollHeight > frame.clientHeight)
      this.#editor.update(() => $getRoot().selectStart(), { discrete: true })
    this.focus()
  }

  insertMention(option: AssetMentionOption): void {
    const $insert = () => {
      this.#$restoreSelection()
      $insertAssetMentionAtSelection(option, this.#host.exclusiveStyles ?? true)
    }
    this.#editor.update($insert, { discrete: true, tag: HISTORY_PUSH_TAG })
    this.#editor.getRootElement()?.focus({ preventScroll: true })
  }

  removeMentions(id: string, windowId?: string): void {
    this.#update(() => $removeAssetMentions(id, windowId), HISTORY_PUSH_TAG)
  }

  #leave(): void {
    const pending = this.#pendingValue
    this.#pendingValue = undefined
    if (pending !== undefined) this.#followHost(() => $fillDocument(pending, this.#host.options), HISTORY_PUSH_TAG)
    const { text, references } = this.#resolve()
    this.#host.onBlur?.(pending ?? text, references)
  }

  #report(): void {
    const { text, references } = this.#resolve()
    const unseen = this.#pendingValue
    this.#pendingValue = undefined
    this.#underWay.push(text)
    this.#host.onChange(text, references, unseen)
  }

  #followHost(change: () => void, tag: string): void {
    // Reading commits what the user has typed, which is still to be reported.
    this.#editor.read(() => {})
    this.#isFollowingHost = true
    try {
      this.#update(change, tag)
    } finally {
      this.#isFollowingHost = false
    }
  }

  /** Takes effect at once, and leaves the focus where it is. */
  #update(change: () => void, tag: string): void {
    this.#editor.update(change, { discrete: true, tag: this.#hasFocus() ? tag : [tag, SKIP_DOM_SELECTION_TAG] })
  }

  #$restoreSelection(): void {
    if (this.#hasFocus() && $isRangeSelection($getSelection())) return
    const last = this.#lastSelection
    const exists = ({ key, offset, type }: RangeSelection['anchor']) => {
      const node = $getNodeByKey(key)
      return node?.isAttached() && (type === 'element' || offset <= node.getTextContentSize())
    }
    if (last && exists(last.anchor) && exists(last.focus)) $setSelection(last.clone())
    else $getRoot().selectEnd()
  }

  #read = () => this.#editor.getEditorState().read($readAssetMentionSnapshot)
  #resolve = () => resolveAssetMentionSnapshot(this.#read(), this.#host.options)
  #hasFocus = () => this.#editor.getRootElement()?.contains(document.activeElement) === true
}

/** A chip has no place for the caret, and the browser would put it before the whole text. */
function $placeCaretBesideChip({ target, clientX }: MouseEvent): boolean {
  const chip = target instanceof Element && target.closest('.mention-chip')
  const node = chip && $getNearestNodeFromDOMNode(chip)
  const selection = $getSelection()
  if (!node || ($isRangeSelection(selection) && !selection.isCollapsed())) return false
  const { left, width } = chip.getBoundingClientRect()
  if (clientX < left + width / 2) node.selectPrevious()
  else node.selectNext(0, 0)
  return true
}

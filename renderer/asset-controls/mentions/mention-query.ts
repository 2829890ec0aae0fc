import { $getRoot, $getSelection, $isRangeSelection, $isTextNode, type LexicalEditor } from 'lexical'
import { type AssetMentionOption, MENTION_TRIGGER } from '#schema/prompts/mentions/asset-mentions'
import { $insertAssetMentionAtSelection } from './mention-document'

/** Japanese input methods type the wide one. */
const TRIGGERS = [MENTION_TRIGGER, '＠']

/** The last "@" before the caret and what follows it. Names have blanks inside, too, but none right behind the "@". */
function $readMentionAtCaret() {
  const selection = $getSelection()
  if (!$isRangeSelection(selection) || !selection.isCollapsed()) return undefined
  const node = selection.anchor.getNode()
  if (!$isTextNode(node)) return undefined
  const text = node.getTextContent()
  const beforeCaret = text.slice(0, selection.anchor.offset)
  const start = Math.max(...TRIGGERS.map((trigger) => beforeCaret.lastIndexOf(trigger)))
  const query = beforeCaret.slice(start + 1)
  if (start < 0 || /^\s|\s\s/.test(query)) return undefined
  return { node, start, query, beginsWord: start === 0 || /\s/.test(text.charAt(start - 1)) }
}

/** The text that the user may be lengthening to a name. */
export function $readTypedMentionNode() {
  const mention = $readMentionAtCaret()
  return mention && !/\s/.test(mention.query) ? mention.node : undefined
}

export function $replaceQueryWithMention(option: AssetMentionOption, exclusiveStyles: boolean): void {
  const mention = $readMentionAtCaret()
  if (!mention) return
  mention.node.select(mention.start, mention.start + MENTION_TRIGGER.length + mention.query.length)
  $insertAssetMentionAtSelection(option, exclusiveStyles)
}

/**
 * Tells after every update what is being looked for, or undefined. An "@" inside a word asks only when it was just typed:
 * Chinese and Japanese have no blanks, but a pasted e-mail address is no question. It is recognised in the text, because an
 * input method delivers it without a key of that name, and with the words around it. Half-typed letters of one look for nothing yet.
 */
export function followMentionQuery(editor: LexicalEditor, tell: (query: string | undefined) => void): () => void {
  let typedAt: string | undefined
  let beforeComposing: string | undefined
  return editor.registerUpdateListener(({ editorState, prevEditorState }) => {
    if (editor.isComposing()) {
      beforeComposing ??= prevEditorState.read($readText)
      return
    }
    const composedOn = beforeComposing
    beforeComposing = undefined
    const mention = editorState.read($readMentionAtCaret)
    if (!mention) return tell(undefined)
    const place = `${mention.node.getKey()}:${mention.start}`
    const [before, after] = [composedOn ?? prevEditorState.read($readText), editorState.read($readText)]
    const isTyped = composedOn !== undefined || (mention.query === '' && after.length <= before.length + 1)
    if (isTyped && countTriggers(after) > countTriggers(before)) typedAt = place
    tell(mention.beginsWord || typedAt === place ? mention.query : undefined)
  })
}

/** Without the invisible character that the editor puts before what an input method composes. */
const $readText = () => $getRoot().getTextContent().replaceAll('\u200B', '')

const countTriggers = (text: string) => TRIGGERS.reduce((count, trigger) => count + text.split(trigger).length - 1, 0)

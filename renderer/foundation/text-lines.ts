/*
 * Carries plain text into and out of a Lexical editor. Splitting and joining mirror each other, so
 * a text comes back as it went in, except that Windows line ends become single line feeds. While
 * someone edits, line breaks, new paragraphs and pasted text all go through $insertLines, which
 * keeps a line break from ending up inside a paragraph.
 */
import {
  $createParagraphNode,
  $createTextNode,
  $getRoot,
  $getSelection,
  $isRangeSelection,
  COMMAND_PRIORITY_LOW,
  INSERT_LINE_BREAK_COMMAND,
  INSERT_PARAGRAPH_COMMAND,
  type LexicalEditor,
  mergeRegister,
  PASTE_COMMAND,
} from 'lexical'

// The editor holds one paragraph for each line of a text, and nothing else.

export const toLines = (text: string): string[] => text.replaceAll('\r\n', '\n').split('\n')

/** Only inside an update of the editor. */
export function replaceEditorText(text: string): void {
  const paragraphs = toLines(text).map((line) => {
    const paragraph = $createParagraphNode()
    // An empty line becomes a paragraph without a text node and reads back as an empty string, so
    // blank lines survive.
    return line ? paragraph.append($createTextNode(line)) : paragraph
  })
  $getRoot()
    .clear()
    .append(...paragraphs)
}

export const readEditorText = (editor: LexicalEditor): string =>
  editor.getEditorState().read(() =>
    $getRoot()
      .getChildren()
      .map((paragraph) => paragraph.getTextContent())
      .join('\n'),
  )

/** Lines that are typed or pasted become paragraphs, too. Answers how to stop. */
export function keepLinesApart(editor: LexicalEditor): () => void {
  return mergeRegister(
    editor.registerCommand(INSERT_LINE_BREAK_COMMAND, () => $insertLines(['', '']), COMMAND_PRIORITY_LOW),
    editor.registerCommand(INSERT_PARAGRAPH_COMMAND, () => $insertLines(['', '']), COMMAND_PRIORITY_LOW),
    editor.registerCommand(
      PASTE_COMMAND,
      (event) => {
        const text = 'clipboardData' in event ? event.clipboardData?.getData('text/plain') : undefined
        // Without plain text the paste is left to other handlers.
        if (!text) return false
        event.preventDefault()
        return $insertLines(toLines(text))
      },
      COMMAND_PRIORITY_LOW,
    ),
  )
}

/**
 * Inserts the first line at the selection and splits the paragraph before each further one, so two
 * empty strings make exactly one split.
 */
function $insertLines([first = '', ...others]: readonly string[]): boolean {
  const selection = $getSelection()
  if (!$isRangeSelection(selection)) return false
  selection.insertText(first)
  for (const line of others) {
    const current = $getSelection()
    if (!$isRangeSelection(current)) return true
    current.insertParagraph()
    if (line) current.insertText(line)
  }
  return true
}

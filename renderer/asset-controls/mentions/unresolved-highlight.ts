import { $getRoot, type LexicalEditor } from 'lexical'
import { type AssetMentionOption, buildTextMentionSegments } from '#schema/prompts/mentions/asset-mentions'

/** One for all fields of the page; the style sheet knows it by this name. */
const UNRESOLVED_HIGHLIGHT_NAME = 'asset-unresolved-mention'

/** Marks every "@" that names nothing, without touching the document. Answers how to stop. */
export function markUnresolvedMentions(editor: LexicalEditor, options: readonly AssetMentionOption[]): () => void {
  const highlight = CSS.highlights.get(UNRESOLVED_HIGHLIGHT_NAME) ?? new Highlight()
  CSS.highlights.set(UNRESOLVED_HIGHLIGHT_NAME, highlight)
  let marked: AbstractRange[] = []
  let frame = 0

  function mark(ranges: AbstractRange[]) {
    for (const range of marked) highlight.delete(range)
    for (const range of ranges) highlight.add(range)
    marked = ranges
  }

  function refresh() {
    cancelAnimationFrame(frame)
    frame = requestAnimationFrame(() => mark(collectUnresolvedRanges(editor, options)))
  }

  refresh()
  const stopListening = editor.registerUpdateListener(refresh)
  return () => {
    stopListening()
    cancelAnimationFrame(frame)
    mark([])
  }
}

function collectUnresolvedRanges(editor: LexicalEditor, options: readonly AssetMentionOption[]): AbstractRange[] {
  const ranges: AbstractRange[] = []
  for (const node of editor.getEditorState().read(() => $getRoot().getAllTextNodes())) {
    const shown = editor.getElementByKey(node.getKey())?.firstChild
    if (!(shown instanceof Text)) continue
    let startOffset = 0
    for (const { type, text } of buildTextMentionSegments(shown.data, options)) {
      const endOffset = startOffset + text.length
      if (type === 'unresolved') ranges.push(new StaticRange({ startContainer: shown, startOffset, endContainer: shown, endOffset }))
      startOffset = endOffset
    }
  }
  return ranges
}

import { recordedCanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import { keepUnseenPrompt } from '#schema/canvas/replaced-work/index'
import { isEqual } from '#schema/is-equal'
import type { AssetMentionSnapshot } from '#schema/prompts/mentions/asset-mentions'
import { toList, toRecord } from '#schema/record-reading'
import { registerUpdatePreparationHandler } from '../../canvas-document'
import { perEditor } from '../../workbench/features/per-editor'
import { syncPromptMentionReferenceConnections } from '../../workbench/graph/prompt-mention-connections'
import { findNode } from '../latest-node'
import { createPromptPatch } from './prompt-rules'

/** A commit works through the whole canvas, so it waits for a pause in the typing. */
const TYPING_PAUSE_MS = 300

/** Since the field was entered. */
interface Edit {
  windowId: string
  written?: string
  /** It takes the place of a prompt that somebody else has stored, and that the field doesn't show. */
  isOverUnseen: boolean
}

export const promptEdits = perEditor((editor) => {
  /** With the prompt that was stored then. */
  let typed: { windowId: string; prompt: AssetMentionSnapshot; stored: unknown } | undefined
  let edit: Edit | undefined
  let timer: ReturnType<typeof setTimeout> | undefined
  let stopAwaitingEnd: (() => void) | undefined

  function updatePrompt(windowId: string, { text, references }: AssetMentionSnapshot) {
    const last = typed?.windowId === windowId ? typed : undefined
    if (last) typed = undefined
    const node = findNode(editor, windowId)
    if (!node) return
    const stored = node.data.prompt ?? ''
    const isNew = text !== stored
    // Who only looks at a prompt and leaves it has changed nothing, even where the mentions were stored in another form.
    if (!isNew && !last) return
    const own = edit?.windowId === windowId ? edit : undefined
    if (own && last && last.stored !== stored) own.isOverUnseen = true
    const kept = own?.isOverUnseen ? keepUnseenPrompt(node.type, node.data, text) : {}
    const mergeKey = `node:${windowId}:prompt`
    const commit = recordedCanvasHistoryCommit('node.data', { mergeKey })
    if (isNew && !editor.updateWindowData(windowId, { ...createPromptPatch(node, text), ...kept }, commit)) return
    if (own) own.written = text
    syncPromptMentionReferenceConnections(editor, windowId, references, mergeKey)
  }

  function flush() {
    clearTimeout(timer)
    stopAwaitingEnd?.()
    stopAwaitingEnd = undefined
    if (typed) updatePrompt(typed.windowId, typed.prompt)
  }

  return {
    updatePrompt,
    /** Before anything reads the stored prompt to act on it. */
    flush,
    /**
     * What changes the panel around the text is written at once: the mentions, and whether there is a prompt at all. `unseen` was stored
     * while the user was in the field, which doesn't show it.
     */
    type(windowId: string, prompt: AssetMentionSnapshot, unseen?: string) {
      if (typed?.windowId !== windowId) flush()
      clearTimeout(timer)
      const { prompt: stored = '', promptMentionReferences } = findNode(editor, windowId)?.data ?? {}
      typed = { windowId, prompt, stored }
      if (edit?.windowId !== windowId) edit = { windowId, isOverUnseen: false }
      // The field also waits with what became of its own text.
      if (unseen !== undefined && unseen !== edit.written) edit.isOverUnseen = true
      const isBlank = (text: unknown) => typeof text !== 'string' || text.trim() === ''
      const idsOf = (mentions: unknown) => toList(mentions).map((mention) => toRecord(mention).id)
      if (isBlank(stored) !== isBlank(prompt.text) || !isEqual(idsOf(promptMentionReferences), idsOf(prompt.references))) flush()
      else {
        timer = setTimeout(flush, TYPING_PAUSE_MS)
        // The program may end within the pause.
        stopAwaitingEnd ??= registerUpdatePreparationHandler(async () => flush())
      }
    },
    /** From now on the field shows what is stored. Nothing is written where it takes no text. */
    leave(windowId: string, prompt: AssetMentionSnapshot | undefined) {
      if (prompt) updatePrompt(windowId, prompt)
      edit = undefined
    },
  }
})

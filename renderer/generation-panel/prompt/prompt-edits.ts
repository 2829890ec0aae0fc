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

export const promptEdits = perEditor((editor) => {
  let typed: { windowId: string; prompt: AssetMentionSnapshot } | undefined
  let timer: ReturnType<typeof setTimeout> | undefined
  let stopAwaitingEnd: (() => void) | undefined

  function updatePrompt(windowId: string, { text, references }: AssetMentionSnapshot) {
    const isTyped = typed?.windowId === windowId
    if (isTyped) typed = undefined
    const node = findNode(editor, windowId)
    if (!node) return
    const isNew = text !== (node.data.prompt ?? '')
    // Who only looks at a prompt and leaves it has changed nothing, even where the mentions were stored in another form.
    if (!isNew && !isTyped) return
    if (isNew && !editor.updateWindowData(windowId, createPromptPatch(node, text))) return
    syncPromptMentionReferenceConnections(editor, windowId, references)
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
    /** What changes the panel around the text is written at once: the mentions, and whether there is a prompt at all. */
    type(windowId: string, prompt: AssetMentionSnapshot) {
      if (typed?.windowId !== windowId) flush()
      clearTimeout(timer)
      typed = { windowId, prompt }
      const { prompt: stored, promptMentionReferences } = findNode(editor, windowId)?.data ?? {}
      const isBlank = (text: unknown) => typeof text !== 'string' || text.trim() === ''
      const idsOf = (mentions: unknown) => toList(mentions).map((mention) => toRecord(mention).id)
      if (isBlank(stored) !== isBlank(prompt.text) || !isEqual(idsOf(promptMentionReferences), idsOf(prompt.references))) flush()
      else {
        timer = setTimeout(flush, TYPING_PAUSE_MS)
        // The program may end within the pause.
        stopAwaitingEnd ??= registerUpdatePreparationHandler(async () => flush())
      }
    },
  }
})

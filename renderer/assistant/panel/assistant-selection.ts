import { assistantNodeContent } from '#schema/canvas/assistant-node-content'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { ASSISTANT_SELECTION_LIMIT, type AssistantSelectionEntry } from '#schema/records/assistant-request-context'
import type { CanvasEditor } from '../../workbench/editor/canvas-editor'
import { getSelectedWindowIds } from '../../workbench/editor/editor-selectors'
import type { EditorState } from '../../workbench/editor/editor-state'

/** In the order of the document. */
export function getSelectedNodes(state: EditorState): CanvasWindow[] {
  const ids = new Set(getSelectedWindowIds(state))
  return ids.size === 0 ? [] : state.document.windows.filter(({ id }) => ids.has(id))
}

/**
 * Saves the canvas, which the assistant is about to read, and digests the selected nodes as they are stored: the editor's own
 * copies can differ from those without being changes that it would save.
 */
export async function captureAssistantSelection(editor: CanvasEditor): Promise<AssistantSelectionEntry[]> {
  const selected = getSelectedNodes(editor.get())
  if (selected.length > ASSISTANT_SELECTION_LIMIT) throw new Error('AGENT_CONTEXT_INVALID')
  await editor.flushPersistence()
  if (selected.length === 0) return []
  const snapshot = await window.tovan?.localStore.getCanvasDocumentSnapshot(editor.get().project.id)
  const stored = (snapshot?.document.windows ?? []) as CanvasWindow[]
  return Promise.all(
    selected.map(async ({ id }) => {
      const node = stored.find((candidate) => candidate.id === id)
      if (!node) throw new Error('AGENT_CONTEXT_CHANGED')
      return { windowId: id, contentHash: await digest(assistantNodeContent(node)) }
    }),
  )
}

async function digest(text: string): Promise<string> {
  const bytes = new Uint8Array(await crypto.subtle.digest('SHA-256', new TextEncoder().encode(text)))
  return Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('')
}

import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { mergeCanvasDocuments } from '#schema/canvas/merge-canvas-documents'
import { asNode, type ScriptData } from '#schema/canvas/node-data'
import { readCanvasDocument } from '#schema/canvas/read-canvas-document'
import { isEqual } from '#schema/is-equal'
import { setFields } from '#schema/production/set-fields'
import { toList, toRecord } from '#schema/record-reading'
import { withScriptPromptTasks } from '#interface-rules/script-prompts/index'
import { updateStoredProjectCanvasDocumentById } from '../../library/projects/stored-canvas-documents'
import type { CanvasEditor } from '../../workbench/editor/canvas-editor'

/** Computes a script node's new data from the stored data, or nothing. It may be asked several times. */
export type ScriptPromptUpdate = (data: ScriptData) => ScriptData | undefined

/** By project. Answers that arrive together would otherwise use up each other's attempts to save. */
const lastCommits = new Map<string, Promise<unknown>>()

/**
 * Changes a script node in the store first, and only then in the open canvas: an answer can arrive long after the user has
 * left the project. False when the node is gone or there was nothing to change.
 */
export function persistScriptPromptUpdate(editor: CanvasEditor, windowId: string, update: ScriptPromptUpdate): Promise<boolean> {
  const projectId = editor.get().project.id
  const commit = (lastCommits.get(projectId) ?? Promise.resolve()).then(() => commitUpdate(editor, windowId, update))
  lastCommits.set(
    projectId,
    commit.catch(() => {}),
  )
  return commit
}

async function commitUpdate(editor: CanvasEditor, windowId: string, update: ScriptPromptUpdate): Promise<boolean> {
  const { project, mode } = editor.get()
  if (editor.isOpen()) await editor.flushPersistence()
  let updated: unknown
  const stored = await updateStoredProjectCanvasDocumentById(project.id, (document) => {
    updated = undefined
    const windows = toList(document.windows).map(toRecord)
    const node = windows.find(({ id, type }) => id === windowId && type === 'script')
    const data = node && update(toRecord(node.data))
    if (!data) return null
    updated = document
    const updatedAt = new Date().toISOString()
    return {
      ...document,
      updatedAt,
      windows: windows.map((window) => (window === node ? { ...node, data: setFields(data), updatedAt } : window)),
    }
  })
  if (!stored) throw new Error('Script prompt could not be saved because its project is unavailable.')
  if (!updated) return false
  if (!editor.isOpen()) return true

  // The base is the very document that was changed, so that the merge brings in this change and no other.
  const merged = mergeCanvasDocuments(readCanvasDocument(updated, mode), editor.documentRef.current, readCanvasDocument(stored, mode))
  editor.saveDocument(withTaskSummaries(merged))
  await editor
    .flushPersistence()
    .catch((error) => console.warn('[script-prompt] result committed; follow-up canvas save remains pending', error))
  return true
}

/** A merge goes field by field, and can leave a summary that disagrees with its tasks. */
function withTaskSummaries(document: CanvasDocument): CanvasDocument {
  const windows = document.windows.map((window) => {
    const known = asNode(window, 'script')?.data
    const data = known?.promptCompositionTasks && setFields(withScriptPromptTasks(known, known.promptCompositionTasks))
    return !data || isEqual(data, known) ? window : { ...window, data }
  })
  return { ...document, windows }
}

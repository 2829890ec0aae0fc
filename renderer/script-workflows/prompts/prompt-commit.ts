import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { type CanvasHistoryCommit, recordedCanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import { mergeCanvasDocuments } from '#schema/canvas/merge-canvas-documents'
import { asNode, type ScriptData } from '#schema/canvas/node-data'
import { readCanvasDocument } from '#schema/canvas/read-canvas-document'
import { isEqual } from '#schema/is-equal'
import { setFields } from '#schema/production/set-fields'
import { type JsonRecord, toList, toRecord } from '#schema/record-reading'
import { withScriptPromptTasks } from '#interface-rules/script-prompts/index'
import { updateStoredProjectCanvasDocumentById } from '../../library/projects/stored-canvas-documents'
import type { CanvasEditor } from '../../workbench/editor/canvas-editor'

/** Computes a script node's new data from the stored data, or nothing. It may be asked several times. */
export type ScriptPromptUpdate = (data: ScriptData) => ScriptData | undefined

interface WaitingUpdate {
  editor: CanvasEditor
  windowId: string
  update: ScriptPromptUpdate
  /** What the user does is an undo step, and what a model answers isn't. */
  isEdit: boolean
  resolve: (isChanged: boolean) => void
  reject: (error: unknown) => void
}

/** By project, what has come while the updates before it are being stored. */
const waiting = new Map<string, WaitingUpdate[]>()

/**
 * Changes a script node in the store first, and only then in the open canvas: an answer can arrive long after the user has
 * left the project. False when the node is gone or there was nothing to change.
 */
export function persistScriptPromptUpdate(
  editor: CanvasEditor,
  windowId: string,
  update: ScriptPromptUpdate,
  { isEdit = false } = {},
): Promise<boolean> {
  const projectId = editor.get().project.id
  return new Promise((resolve, reject) => {
    const others = waiting.get(projectId)
    const updates = others ?? []
    updates.push({ editor, windowId, update, isEdit, resolve, reject })
    waiting.set(projectId, updates)
    if (!others) void storeWaiting(projectId)
  })
}

/** All answers that wait go together. One by one, the prompts of a long storyboard would be stored for minutes after they were written. */
async function storeWaiting(projectId: string): Promise<void> {
  for (let due = waiting.get(projectId); due && due.length > 0; due = waiting.get(projectId)) {
    const edit = due.findIndex(({ isEdit }) => isEdit)
    const next = edit < 0 ? due.length : Math.max(1, edit)
    waiting.set(projectId, due.slice(next))
    await storeTogether(due.slice(0, next))
  }
  waiting.delete(projectId)
}

async function storeTogether(updates: readonly WaitingUpdate[]): Promise<void> {
  let applied: ReturnType<typeof applyUpdates> | undefined
  let failure: { error: unknown } | undefined
  try {
    const { editor, isEdit, windowId: screen } = updates.find((waited) => waited.editor.isOpen()) ?? updates[0]!
    const commit = isEdit ? recordedCanvasHistoryCommit('script.update', { screen }) : undefined
    await commitUpdate(editor, commit, (document) => {
      applied = applyUpdates(document, updates)
      return applied.document
    })
  } catch (error) {
    failure = { error }
  }
  for (const waited of updates) {
    const refusal = applied?.refusals.get(waited) ?? failure
    if (refusal) waited.reject(refusal.error)
    else waited.resolve(applied?.changing.has(waited) ?? false)
  }
}

/** Null in place of the document when there is nothing to change. */
function applyUpdates(document: JsonRecord, updates: readonly WaitingUpdate[]) {
  const changing = new Set<WaitingUpdate>()
  const refusals = new Map<WaitingUpdate, { error: unknown }>()
  const updatedAt = new Date().toISOString()
  const windows = toList(document.windows).map((window) => {
    const node = toRecord(window)
    const own = node.type === 'script' ? updates.filter(({ windowId }) => windowId === node.id) : []
    let data: ScriptData = toRecord(node.data)
    for (const waited of own) {
      try {
        const next = waited.update(data)
        if (!next) continue
        data = next
        changing.add(waited)
      } catch (error) {
        // Its shot has changed meanwhile, say, which is no matter of the others.
        refusals.set(waited, { error })
      }
    }
    return own.some((waited) => changing.has(waited)) ? { ...node, data: setFields(data), updatedAt } : window
  })
  return { document: changing.size > 0 ? { ...document, updatedAt, windows } : null, changing, refusals }
}

async function commitUpdate(
  editor: CanvasEditor,
  commit: CanvasHistoryCommit | undefined,
  update: (document: JsonRecord) => JsonRecord | null,
): Promise<void> {
  const { project, mode } = editor.get()
  if (editor.isOpen()) await editor.flushPersistence()
  let updated: unknown
  const stored = await updateStoredProjectCanvasDocumentById(project.id, (document) => {
    const next = update(document)
    updated = next && document
    return next
  })
  if (!stored) throw new Error('Script prompt could not be saved because its project is unavailable.')
  if (!updated || !editor.isOpen()) return

  // The base is the very document that was changed, so that the merge brings in this change and no other.
  const merged = mergeCanvasDocuments(readCanvasDocument(updated, mode), editor.documentRef.current, readCanvasDocument(stored, mode))
  editor.saveDocument(withTaskSummaries(merged), commit)
  await editor
    .flushPersistence()
    .catch((error) => console.warn('[script-prompt] result committed; follow-up canvas save remains pending', error))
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

/*
 * Builds and applies the changes that give a text node new text. Typing uses the plain patch,
 * while an imported document passes through the same patch and also brings a title and its source.
 * Undo and redo for a text field are handed to the editor.
 */
import type { NovelDocumentImport } from '#bridge/local-store/files'
import type { JsonRecord } from '#schema/record-reading'
import { keepReplacedWork } from '../../library/replaced-work/keep-replaced-work'
import type { CanvasEditor } from '../../workbench/editor/canvas-editor'
import { hasDefaultTitle } from '../../workbench/node-types/node-title'
import { createExternalMediaTitle } from '../import/external-media-title'

export type ImportedNovelDocument = Extract<NovelDocumentImport, { status: 'imported' }>['document']

/** What was read from the old text no longer holds. */
export const createTextPatch = (text: string): JsonRecord => ({
  text,
  editorMode: 'editing',
  extractedAssets: [],
  worldDraft: undefined,
})

export const stepInText = (editor: CanvasEditor, windowId: string, direction: 'undo' | 'redo') =>
  direction === 'undo' ? editor.undoOnScreen(windowId) : editor.redoOnScreen(windowId)

/** Its name becomes the node's, unless the user has named that. */
export function putDocument(editor: CanvasEditor, windowId: string, { text, ...sourceDocument }: ImportedNovelDocument): void {
  // This has to come before the update, while the window still holds its old text.
  keepReplacedWork(
    editor.get(),
    editor.documentRef.current.windows.find(({ id }) => id === windowId),
  )
  // Title and data change in one update, so one undo takes back both. The patch follows the old
  // data to override it.
  editor.updateWindow(windowId, (window) => ({
    ...window,
    title: hasDefaultTitle(window)
      ? createExternalMediaTitle(editor.documentRef.current.windows, sourceDocument.fileName, windowId)
      : window.title,
    data: { ...window.data, ...createTextPatch(text), sourceDocument },
    updatedAt: new Date().toISOString(),
  }))
}

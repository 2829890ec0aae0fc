/*
 * Puts a file into an existing media node in three stages: the local store imports the file, the
 * node's data is swapped in the document, and the new media goes into the node's version history.
 * Each stage needs the result of the one before, and the answer is false when either of the first
 * two yields nothing. The import takes time, so the editor is asked afterwards whether it is still
 * open, and the node is looked up afresh. A failure in the last stage is reported but leaves the
 * node as changed.
 */
import type { ImportedCanvasMedia } from '#bridge/local-store/files'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { recordedCanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import { hasGeneratedMediaResult } from '#schema/canvas/media-node'
import { normalizeWorkbenchWindow } from '#schema/canvas/normalize-canvas-window'
import { toText } from '#schema/record-reading'
import { appToast } from '../../foundation/toasts'
import { readFilePath } from '../../library/asset-files/stored-asset-files'
import { localStore } from '../../library/local-store'
import { captureAnalyticsEvent } from '../../library/analytics/analytics'
import type { CanvasEditor } from '../../workbench/editor/canvas-editor'
import type { CanvasMediaKind } from '../../workbench/node-types/module-definition'
import { classifyCanvasExternalMedia } from '../../workbench/files/canvas-file-types'
import { MEDIA_NODE_TYPES, replaceMediaData } from './external-media-data'
import { createExternalMediaTitle } from './external-media-title'
import { describeImportFailure, IMPORT_ERRORS } from './import-errors'
import { recordImportedMedia } from './imported-media-versions'

export interface ExternalMediaReplacement {
  /** True when the node shows the file now. */
  replaceExternalMedia: (windowId: string, kind: CanvasMediaKind, file: File) => Promise<boolean>
}

export function createExternalMediaReplacement(editor: CanvasEditor): ExternalMediaReplacement {
  const { get, documentRef } = editor

  async function importFile(windowId: string, kind: CanvasMediaKind, file: File): Promise<ImportedCanvasMedia | undefined> {
    const { t, project } = get()
    const store = localStore()
    // The file's kind must equal the node's, so a video meant for an image node is turned away
    // before its path is read.
    if (!store || classifyCanvasExternalMedia(file) !== kind) {
      appToast.warning(t('canvas.import.errors.unsupported'))
      return undefined
    }
    const filePath = await readFilePath(file)
    if (!filePath) {
      appToast.error(t('canvas.import.errors.readFailed'))
      return undefined
    }
    const notice = appToast.loading(t('canvas.import.processing'))
    try {
      const { items } = await store.importCanvasExternalMedia({ projectId: project.id, files: [{ windowId, filePath }] })
      const [item] = items
      // An item imported as another kind doesn't count. It falls through to the next line and is
      // told as 'read_failed', as is an empty answer.
      if (item?.status === 'imported' && item.media.kind === kind) return item.media
      if (editor.isOpen()) appToast.error(t(IMPORT_ERRORS[item?.status === 'failed' ? item.errorCode : 'read_failed']))
    } catch (error) {
      if (editor.isOpen()) appToast.errorFrom(error, describeImportFailure(error, t))
    } finally {
      // Runs on the early return above as well, so the loading notice goes away on every outcome.
      appToast.dismiss(notice)
    }
    return undefined
  }

  /** Nothing when the node is gone by now, or the change was refused. */
  function showMedia(windowId: string, kind: CanvasMediaKind, media: ImportedCanvasMedia, fileName: string): CanvasWindow | undefined {
    // Read only now, after the import, so that changes made to the document meanwhile are kept.
    const document = documentRef.current
    const window = document.windows.find(({ id, type }) => id === windowId && type === MEDIA_NODE_TYPES[kind])
    if (!window) return undefined
    // Must be judged on the old data. A node that had media keeps its title, while an empty one is
    // named after the file.
    const hadMedia = kind === 'audio' ? toText(window.data.audioBlobHash) !== '' : hasGeneratedMediaResult(window, window.data)
    const shown = normalizeWorkbenchWindow({
      ...window,
      title: hadMedia ? window.title : createExternalMediaTitle(document.windows, fileName, windowId),
      data: replaceMediaData(window, kind, media, fileName),
      updatedAt: media.createdAt,
    })
    const windows = document.windows.map((other) => (other === window ? shown : other))
    const commit = recordedCanvasHistoryCommit('node.replace-external-media')
    return editor.saveDocument({ ...document, windows }, commit) ? shown : undefined
  }

  return {
    async replaceExternalMedia(windowId, kind, file) {
      const media = await importFile(windowId, kind, file)
      const { t, project } = get()
      const shown = media && editor.isOpen() && showMedia(windowId, kind, media, file.name)
      if (!shown) return false
      try {
        // The history gets the changed node, because the version's snapshot is read from its data.
        await recordImportedMedia(localStore()!, project.id, shown, kind, media)
      } catch (error) {
        // The node shows the file all the same.
        appToast.errorFrom(error, describeImportFailure(error, t))
      }
      captureAnalyticsEvent('media replaced', { source: 'canvas_upload', media_kind: kind })
      return true
    },
  }
}

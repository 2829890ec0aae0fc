/*
 * Edits the clips and settings of a composition node and exports it as a film, from the checks
 * beforehand to the record of how it ended. An export writes its start to the node, waits for the
 * store and hands its outcome to writeOutcome, which reaches the open canvas, a deleted node once
 * undo restores it, or the stored document. The export's id ties these steps together: the node
 * takes a result only while its activeExportId still matches, whereas the history is updated
 * either way.
 */
import { createTovanAssetUrl, isBlobHash } from '#schema/blob-hash'
import { NO_REPLACED_WORK } from '#schema/canvas/replaced-work/index'
import { ignoredCanvasHistoryCommit, recordedCanvasHistoryCommit, unrecordedUserCanvasCommit } from '#schema/canvas/canvas-history-commit'
import { createCompositionClipEditPatch } from '#schema/canvas/composition/clip-edit-patch'
import { type CompositionClip, getCompositionDuration, readCompositionClips, sameClips } from '#schema/canvas/composition/composition-clip'
import { createComposeVideoRequest, getCompositionExportBlocker } from '#schema/canvas/composition/composition-export'
import {
  type CompositionData,
  type CompositionExportRecord,
  EDITED_COMPOSITION,
  updateCompositionExportHistory,
} from '#schema/canvas/composition/composition-record'
import { type CompositionExportPresetId, getCompositionExportPreset } from '#schema/canvas/composition/export-presets'
import { compactMainTrackClips } from '#schema/canvas/composition/main-track'
import { createId } from '#schema/canvas/create-id'
import { asNode } from '#schema/canvas/node-data'
import { isRecord, toList, toRecord } from '#schema/record-reading'
import { readTechnicalErrorMessage } from '../foundation/errors'
import { listAbsentMedia } from '../foundation/media'
import { interpolateMessage } from '../foundation/texts/interpolate-message'
import { appToast } from '../foundation/toasts'
import { offerSavedFile, openExportedFile } from '../library/exported-file'
import { findRunningExport, noteExportEnd, noteExportShare, noteExportStart } from '../library/film-exports'
import { localStore } from '../library/local-store'
import { fileProblem } from '../library/package-problem'
import { updateStoredProjectCanvasDocumentById } from '../library/projects/stored-canvas-documents'
import type { CanvasEditor } from '../workbench/editor/canvas-editor'
import { createNodeDialogState } from '../workbench/features/feature-state'
import { perEditor } from '../workbench/features/per-editor'
import { formatAbsentClips } from './absent-clips'

export const compositionDialog = createNodeDialogState()

/** It ends as one whose file the user didn't name. */
const openEditors = new Map<string, CanvasEditor>()

/** Lets an export that ends now find the editor of its project, which may be another one than it began in. */
export function receiveExportOutcomes(editor: CanvasEditor): () => void {
  const { id } = editor.get().project
  // One editor per project: the last to register wins.
  openEditors.set(id, editor)
  return () => {
    // A newer editor of the same project may have taken the entry before this cleanup runs, and
    // has to keep it.
    if (openEditors.get(id) === editor) openEditors.delete(id)
  }
}

export const compositionWorkflow = perEditor((editor) => {
  // Looked up anew at each call, because the document may have changed in between. Callers have to
  // cope with finding nothing.
  const find = (windowId: string) =>
    asNode(
      editor.documentRef.current.windows.find(({ id }) => id === windowId),
      'composition',
    )

  // Makes one undo step, tied to the screen of this node. NO_REPLACED_WORK is spread last, so its
  // fields win over those of the patch.
  function record(windowId: string, patch: CompositionData): boolean {
    return editor.updateWindowData(
      windowId,
      { ...patch, ...NO_REPLACED_WORK },
      recordedCanvasHistoryCommit('composition.edit', { screen: windowId }),
    )
  }

  /** Result and running export are let go of outside the undo step, which would bring back "composing" for one that has ended. */
  function edit(windowId: string, patch: CompositionData): boolean {
    // The patch is written only if the first write returns true, so a refusal there leaves no undo
    // step.
    return (
      editor.updateWindowData(windowId, EDITED_COMPOSITION, unrecordedUserCanvasCommit('composition.export-state')) &&
      record(windowId, patch)
    )
  }

  async function runComposition(windowId: string): Promise<void> {
    const { t, project } = editor.get()
    const node = find(windowId)
    // An edit takes the running export off the node, yet it still has to be found here, or two
    // exports of one film would run side by side.
    if (!node || findRunningExport(node.data)) return
    // This one list serves the check, the request, the duration and the names in an error, so an
    // edit made during the export changes none of them.
    const clips = compactMainTrackClips(readCompositionClips(node.data.clips))
    const absence = formatAbsentClips(clips, listAbsentMedia(), t)
    if (absence || getCompositionExportBlocker(node.data, clips))
      return void appToast.error(t('canvas.compositionDialog.exportBlocked'), { ...(absence && { description: absence }) })
    const store = localStore()
    if (!store) return

    const id = createId('composition-export')
    const fileName = `${project.name} - ${node.title}`
    const started: CompositionExportRecord = {
      id,
      presetId: getCompositionExportPreset(node.data.exportPresetId).id,
      status: 'running',
      startedAt: now(),
    }
    const exportHistory = updateCompositionExportHistory(node.data.exportHistory, started)
    const start: CompositionData = { status: 'composing', composeError: undefined, activeExportId: id, exportHistory }
    // Nothing has been noted or subscribed yet, so a refused start needs no cleanup.
    if (!editor.updateWindowData(windowId, start, unrecordedUserCanvasCommit('composition.export-state'))) return
    noteExportStart(id, { projectId: project.id, film: fileName })
    // Progress events carry the id of their export, and those of others are passed over.
    const stopListening = store.onVideoCompositionProgress(({ exportId, share }) => exportId === id && noteExportShare(id, share))
    // Looks the editor up when the export ends, not when it starts: by then the project may be
    // open in another editor. If none is registered, the first editor still knows the project's
    // id, by which the stored document is found.
    const end = (outcome: Omit<ExportOutcome, 'started'>) =>
      writeOutcome(openEditors.get(project.id) ?? editor, windowId, { started, ...outcome })
    try {
      const film = await store.composeVideo(createComposeVideoRequest(node.data, clips, fileName), id)
      // No film means that the export was canceled, which brings no toast. The await holds back
      // the finally block, so the export isn't noted as ended before its outcome is written.
      if (!film) return await end({ kind: 'state', record: { status: 'canceled' }, node: { status: 'idle' } })
      const { blobHash: resultBlobHash, exportPath } = film
      const result = {
        resultBlobHash,
        resultUrl: createTovanAssetUrl(resultBlobHash),
        resultMimeType: film.mimeType ?? undefined,
        resultSizeBytes: film.sizeBytes,
      }
      await end({
        kind: 'result',
        record: { status: 'complete', outputPath: exportPath, resultBlobHash },
        node: { status: 'complete', ...result, resultDurationSeconds: getCompositionDuration(clips), composedAt: now() },
      })
      appToast.success(interpolateMessage(t('canvas.compositionDialog.exportSuccess'), { path: exportPath }), {
        ...offerSavedFile(exportPath, t),
        cancel: { label: t('canvas.compositionDialog.player.play'), onClick: () => void openExportedFile(exportPath, t) },
      })
    } catch (failure) {
      const message = readTechnicalErrorMessage(failure)
      const names = listNamedClips(clips, message).join(t('common.listSeparator'))
      const description = names && interpolateMessage(t('canvas.compositionDialog.unreadable'), { names })
      // The readable line comes first, such as the one that names theme.mp3, with the technical
      // message below it. If no clip was matched, the message stands alone.
      const error = description ? `${description}\n${message}` : message
      await end({ kind: 'error', record: { status: 'failed', error }, node: { status: 'failed', composeError: error } })
      appToast.errorFrom(failure, t('canvas.compositionDialog.exportFailed'), {
        ...(description && { description }),
        ...fileProblem(failure, t),
      })
    } finally {
      // Reached after success, cancellation and failure alike, so neither the listener nor the
      // running note outlives the export.
      stopListening()
      noteExportEnd(id)
    }
  }

  /** As they are now, compacted. */
  const readClips = (windowId: string) => compactMainTrackClips(readCompositionClips(find(windowId)?.data.clips))

  return {
    runComposition,
    readClips,
    /** False when that changes nothing, or was refused. */
    updateCompositionClips: (windowId: string, clips: readonly CompositionClip[]) =>
      !sameClips(readClips(windowId), clips) &&
      edit(windowId, createCompositionClipEditPatch(find(windowId)?.data, clips, editor.documentRef.current.windows)),
    // Through edit, so a finished result and a running export are let go of, as with a change of
    // clips.
    updateCompositionAspectRatio: (windowId: string, aspectRatioId: string) => edit(windowId, { aspectRatioId }),
    updateCompositionExportPreset: (windowId: string, exportPresetId: CompositionExportPresetId) => edit(windowId, { exportPresetId }),
    // Through record alone: unlike the edits above, it leaves the status, the result and a running
    // export as they are.
    resetCompositionClipOrder: (windowId: string) => record(windowId, { clipOrderMode: 'automatic' }),
  }
})

/** The names of the clips whose files the message tells of. A stored file is called by its content. */
function listNamedClips(clips: readonly CompositionClip[], message: string): string[] {
  // The prefix is cut off because a file path may hold the bare hash: for sha256:abab… the search
  // is for abab….
  const named = clips.filter(({ blobHash }) => isBlobHash(blobHash) && message.includes(blobHash.slice('sha256:'.length)))
  // A clip without a label is dropped, and a label that several clips share is given once.
  return [...new Set(named.flatMap(({ label }) => label || []))]
}

interface ExportOutcome {
  /**
   * Ends the name of the commit, as in composition.export-result.
   */
  kind: 'state' | 'result' | 'error'
  /**
   * The whole record and not just its id, so that the history entry can be written in full at the
   * end.
   */
  started: CompositionExportRecord
  record: Partial<CompositionExportRecord>
  /** Written only while the node still names this export. */
  node: CompositionData
}

/** Into the open canvas, or into the stored one of a project that has been left. */
async function writeOutcome(editor: CanvasEditor, windowId: string, { kind, started, record, node }: ExportOutcome): Promise<void> {
  // The order matters: node is spread after composeError is cleared, so the message of a failed
  // export survives.
  const finish = (data: CompositionData): CompositionData => ({
    ...data,
    ...(data.activeExportId === started.id && { activeExportId: undefined, composeError: undefined, ...node }),
    exportHistory: updateCompositionExportHistory(data.exportHistory, { ...started, ...record, finishedAt: now() }),
  })
  // Undo passes over it, so the next undo takes back the user's own edit and not the outcome.
  const commit = ignoredCanvasHistoryCommit(`composition.export-${kind}`)
  // Asks isOpen at each call, since the one that waits for undo may come long after the export.
  const write = () => editor.isOpen() && editor.updateWindow(windowId, (window) => ({ ...window, data: finish(window.data) }), commit)
  const isDeleted = editor.isOpen() && !editor.documentRef.current.windows.some(({ id }) => id === windowId)
  // Undo brings the node back as it was then, which is still exporting.
  if (isDeleted) return void waitForNode(editor, windowId).then(write)
  if (write()) return
  // A failed write is only logged. If it were thrown, runComposition would catch it and report a
  // finished film as failed.
  await updateStoredProjectCanvasDocumentById(editor.get().project.id, (document) => {
    const windows = toList(document.windows)
    // Found by identity in the map below, so this entry alone is replaced and the others pass
    // through untouched, even those that aren't records.
    const stored = windows.filter(isRecord).find(({ id }) => id === windowId)
    return stored
      ? { ...document, windows: windows.map((window) => (window === stored ? { ...stored, data: finish(toRecord(stored.data)) } : window)) }
      : null
  }).catch((error) => console.error('[TovanStudio][composition] The end of an export could not be noted.', error))
}

/**
 * Stays pending for as long as the node doesn't return, which is why writeOutcome doesn't wait for
 * it.
 */
function waitForNode(editor: CanvasEditor, windowId: string): Promise<void> {
  return new Promise((resolve) => {
    // Relies on subscribe not calling back at once, since `stop` has no value until it returns.
    const stop = editor.store.subscribe(({ document }) => {
      if (!document.windows.some(({ id }) => id === windowId)) return
      stop()
      resolve()
    })
  })
}

const now = () => new Date().toISOString()

import { type Dispatch, type RefObject, type SetStateAction, useEffect, useEffectEvent, useMemo, useRef, useSyncExternalStore } from 'react'
import type { CanvasSaveOptions } from '#bridge/local-store/projects'
import type { CanvasDocument, CanvasViewport } from '#schema/canvas/canvas-document'
import type { CanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import type { CanvasHistoryState } from '#interface-rules/canvas/canvas-history-manager'
import type { CanvasPresence, CanvasSnapshot } from '#schema/canvas/canvas-snapshot'
import type { RunningExportIds } from '#schema/canvas/interrupted-composition'
import { normalizeWorkbenchDocument } from '#interface-rules/canvas/normalize-canvas-document'
import { settleCanvasDocument } from '#schema/canvas/settle-canvas-document'
import type { LocalProject } from '#schema/records/project'
import { localizeUserError } from '../foundation/errors'
import { useI18n } from '../foundation/texts/i18n'
import { appToast } from '../foundation/toasts'
import { localStore } from '../library/local-store'
import { useOptionalLocalWorkspaceFolder } from '../library/workspace-folder/workspace-folder-context'
import type { CanvasAdapter } from './canvas-adapter'
import { type CanvasSessionState, type CanvasView, openCanvasSession } from './canvas-session'
import { type CanvasRepairInputs, useCanvasRepairs } from './use-canvas-repairs'
import { takesChanges } from '../library/workspace-folder/workspace-folder-session'

interface Inputs extends Omit<CanvasRepairInputs, 'projectId'> {
  adapter: CanvasAdapter
  currentUser: CanvasPresence
  project: Pick<LocalProject, 'id' | 'name'>
  /** Always holds the latest committed document, also before it is drawn. Only written here. */
  documentRef: RefObject<CanvasDocument>
  setSnapshot: Dispatch<SetStateAction<CanvasSnapshot>>
  /** Only called where there is no store that knows by itself. */
  onProjectTouched: () => void
  /** Others have replaced the user's work in these nodes. */
  onReplaced?: CanvasView['onReplaced']
  /** The composition exports that go on while the canvas is closed and opened. */
  runningExportIds?: RunningExportIds
}

export interface CanvasDocumentPersistence {
  /** Nothing can be edited while it has failed. */
  status: CanvasSessionState['status']
  loadError: unknown
  retryLoad: () => void
  historyState: CanvasHistoryState
  /** False when the change was refused; the user knows why. */
  saveDocument: (next: CanvasDocument, commit?: CanvasHistoryCommit, options?: CanvasSaveOptions) => boolean
  /** For whoever is about to let the main process read the stored document. */
  flushPersistence: () => Promise<void>
  updateViewport: (viewport: CanvasViewport) => void
  /** Answers the nodes that it took away with results which no undo step holds, such as a storyboard. */
  undo: () => readonly string[]
  redo: () => void
  /** On a node's own screen: what was done to the canvas is out of sight there, and stays as it is. */
  undoOnScreen: (windowId: string) => void
  redoOnScreen: (windowId: string) => void
}

/** Were each report of a batch drawn by itself, a busy machine would have no time left for what the user does. */
const DRAWING_PAUSE_MS = 250

/** Loads the canvas of the open project, and takes every change of it to the screen, the undo history and the store. */
export function useCanvasDocumentPersistence(inputs: Inputs): CanvasDocumentPersistence {
  const { adapter, project, currentUser, document, documentRef, setSnapshot, onProjectTouched } = inputs
  const { runningExportIds, onReplaced } = inputs
  const { t } = useI18n()
  const folder = useOptionalLocalWorkspaceFolder()
  const canWrite = !folder || takesChanges(folder)

  const session = useMemo(() => openCanvasSession(project.id, adapter), [project.id, adapter])
  const { status, loadError, history } = useSyncExternalStore(session.subscribe, session.getState)

  const waitingDrawing = useRef<ReturnType<typeof setTimeout>>(undefined)
  const show = useEffectEvent(({ document: shown, presence }: CanvasSnapshot, { canWait } = { canWait: false }) => {
    documentRef.current = shown
    function draw() {
      clearTimeout(waitingDrawing.current)
      waitingDrawing.current = undefined
      setSnapshot({ document: documentRef.current, presence: presence.length > 0 ? presence : [currentUser] })
    }
    if (canWait) waitingDrawing.current ??= setTimeout(draw, DRAWING_PAUSE_MS)
    else draw()
  })
  const normalize = useEffectEvent((stored: CanvasDocument) => normalizeWorkbenchDocument(stored, { runningExportIds }))
  const readProjectName = useEffectEvent(() => project.name)
  const mayWrite = useEffectEvent(() => canWrite)
  const requestWrite = useEffectEvent(() => folder?.requestWrite() ?? true)

  const noticeId = `canvas-save:${project.id}`
  const tellFailure = useEffectEvent((error: unknown) =>
    appToast.errorFrom(error, t('canvasDocument.saveFailed'), {
      id: noticeId,
      duration: Number.POSITIVE_INFINITY,
      description: localizeUserError(error, t, 'canvasDocument.saveFailedHint'),
      action: { label: t('common.actions.retrySave'), onClick: () => void session.flush().catch(() => {}) },
    }),
  )
  const tellRecovery = useEffectEvent(() => appToast.success(t('canvasDocument.saved'), { id: noticeId }))
  const tellLoss = useEffectEvent(() =>
    appToast.warning(t('canvasDocument.closingUnsaved'), { id: `${noticeId}:closing`, duration: 10_000 }),
  )
  const replacementNoticeId = `canvas-replaced:${project.id}`
  const tellCanvasReplaced = useEffectEvent(() =>
    appToast.info(t('canvasDocument.replacedByPackage'), { id: replacementNoticeId, duration: 15_000 }),
  )
  const tellReplaced = useEffectEvent<CanvasView['onReplaced']>((...replaced) => onReplaced?.(...replaced))
  const touchProject = useEffectEvent(({ updateProjectModifiedAt }: CanvasSaveOptions) => {
    if (updateProjectModifiedAt && !localStore()) onProjectTouched()
  })

  useEffect(
    () =>
      session.attach({
        document: documentRef.current,
        show: (...drawing) => show(...drawing),
        synchronize: settleCanvasDocument,
        normalize: (stored) => normalize(stored),
        readProjectName: () => readProjectName(),
        canWrite: () => mayWrite(),
        requestWrite: () => requestWrite(),
        onSaveFailed: (error) => tellFailure(error),
        onSaveRecovered: () => tellRecovery(),
        onClosingUnsaved: () => tellLoss(),
        onStored: (options) => touchProject(options),
        onReplaced: (...replaced) => tellReplaced(...replaced),
        onCanvasReplaced: () => tellCanvasReplaced(),
      }),
    [session, documentRef],
  )
  useEffect(() => {
    if (canWrite) session.resume()
  }, [session, canWrite])

  const { followWorld } = useCanvasRepairs({ ...inputs, projectId: project.id, document, session, canWrite, isReady: status === 'ready' })

  return useMemo(() => {
    const step = (direction: 'undo' | 'redo', screen?: string) => {
      const taken = session[direction](screen)
      // Whoever follows its advice once more would lose an edit of their own.
      appToast.dismiss(replacementNoticeId)
      followWorld()
      return taken ?? []
    }
    return {
      status,
      loadError,
      historyState: history,
      retryLoad: () => void session.load(),
      saveDocument: (...change) => session.saveDocument(...change),
      flushPersistence: () => session.flush(),
      updateViewport: (viewport) => session.updateViewport(viewport),
      undo: () => step('undo'),
      redo: () => void step('redo'),
      undoOnScreen: (windowId) => void step('undo', windowId),
      redoOnScreen: (windowId) => void step('redo', windowId),
    }
  }, [session, replacementNoticeId, status, loadError, history, followWorld])
}

import type { CanvasDocument } from '#schema/canvas/canvas-document'
import {
  type CanvasHistoryCommit,
  ignoredCanvasHistoryCommit,
  recordedCanvasHistoryCommit,
  unrecordedUserCanvasCommit,
} from '#schema/canvas/canvas-history-commit'
import { indexWindows } from '#schema/canvas/canvas-index'
import { createId } from '#schema/canvas/create-id'
import type { MessageKey } from '../../foundation/texts/messages'
import { appToast } from '../../foundation/toasts'
import type { CanvasEditor, EditorCore } from '../editor/canvas-editor'
import { getSelectedGroup } from '../editor/editor-selectors'
import {
  type CanvasDeletionPlan,
  createCanvasDeletionPlan,
  createDeletionUndo,
  type DeletionUndo,
  persistCanvasDeletionPlan,
} from './canvas-deletion-plan'

/** Deletes at once, or asks first where more than one node or a production is concerned. */
export interface CanvasDeletionActions {
  requestDeleteWindow: (windowId: string) => Promise<void>
  requestDeleteWindows: (windowIds: readonly string[]) => void
  /** The selected group, or else the loose selection. */
  requestDeleteActiveCollection: () => void
  confirmCanvasDeletion: () => Promise<void>
  /** True when the nodes are gone and stored as gone. */
  deleteWindows: (plan: CanvasDeletionPlan, kind: DeletionKind) => Promise<boolean>
  /** Tells of the nodes that it takes away with a storyboard or a generated picture in them, and offers the way back. */
  undo: EditorCore['undo']
}

type DeletionKind = 'node.delete' | 'selection.delete' | 'group.delete'

/** The notice with the way back, one for each project. */
export const getDeletionNoticeId = (projectId: string) => `canvas-deletion:${projectId}`

export function createCanvasDeletionActions(editor: CanvasEditor): CanvasDeletionActions {
  const { get, set, documentRef, undo } = editor
  let isConfirming = false
  let stopWatchingNotice = () => {}
  /** What undos in a row have taken away with finished work, the latest last. */
  let taken: readonly { windowIds: readonly string[]; takeBack: DeletionUndo }[] = []

  async function carryOut(plan: CanvasDeletionPlan, kind: DeletionKind, transactionId = createId('history')) {
    const takeBack = await persistCanvasDeletionPlan({
      plan,
      getDocument: () => documentRef.current,
      save: (next) => editor.saveDocument(next, recordedCanvasHistoryCommit(kind, { transactionId })),
      flush: editor.flushPersistence,
      rollback: (restored) => editor.saveDocument(restored, ignoredCanvasHistoryCommit('system.failed-deletion-rollback')),
    })
    return editor.isOpen() ? takeBack : undefined
  }

  /** True when it is done. The user is told otherwise, unless the workspace folder tells it. */
  async function deleteWithNotice(plan: CanvasDeletionPlan, kind: DeletionKind, notice?: Notice): Promise<boolean> {
    const transactionId = createId('history')
    try {
      const takeBack = await carryOut(plan, kind, transactionId)
      if (!takeBack) return false
      if (notice) offerWayBack(notice, plan.windowIds, takeBack, recordedCanvasHistoryCommit(kind, { transactionId }))
      return true
    } catch (error) {
      appToast.errorFrom(error, get().t('common.cardNotices.saveFailed'))
      return false
    }
  }

  /** The deletion's own commit: together they are no undo step, unless something else was done in between. */
  function offerWayBack(notice: Notice, windowIds: readonly string[], takeBack: DeletionUndo, commit: CanvasHistoryCommit) {
    const { t, project } = get()
    const id = getDeletionNoticeId(project.id)
    const isUndone = ({ windows }: CanvasDocument) => windowIds.every((windowId) => indexWindows(windows).has(windowId))
    stopWatchingNotice()
    appToast[notice.tone ?? 'success'](t(notice.message), {
      id,
      ...(notice.description && { description: t(notice.description) }),
      ...(notice.duration && { duration: notice.duration }),
      action: {
        label: t(notice.action ?? 'common.actions.undo'),
        onClick() {
          const document = documentRef.current
          if (!isUndone(document)) editor.saveDocument(takeBack(document), commit)
        },
      },
    })
    // It would stay for as long as the pointer rests on it.
    stopWatchingNotice = editor.store.subscribe(({ document }, before) => {
      if (document.windows === before.document.windows || !isUndone(document)) return
      stopWatchingNotice()
      appToast.dismiss(id)
    })
  }

  async function requestDeleteWindow(windowId: string) {
    const plan = createCanvasDeletionPlan(documentRef.current, [windowId])
    if (plan?.productionImpact) set({ pendingCanvasDeletion: { kind: 'node', plan } })
    else if (plan) await deleteWithNotice(plan, 'node.delete', { message: 'canvas.nodeMovedToTrash' })
  }

  function ask(kind: 'selection' | 'group', windowIds: readonly string[]) {
    const plan = createCanvasDeletionPlan(documentRef.current, windowIds)
    if (plan) set({ pendingCanvasDeletion: { kind, plan } })
  }

  function requestDeleteWindows(windowIds: readonly string[]) {
    const [first, ...others] = new Set(windowIds)
    if (first && others.length === 0) void requestDeleteWindow(first)
    else ask('selection', windowIds)
  }

  return {
    requestDeleteWindow,
    requestDeleteWindows,
    requestDeleteActiveCollection() {
      const group = getSelectedGroup(get())
      const present = new Set(documentRef.current.windows.map(({ id }) => id))
      if (group) ask('group', group.windowIds)
      else requestDeleteWindows(get().selectedWindowIds.filter((id) => present.has(id)))
    },
    async confirmCanvasDeletion() {
      const pending = get().pendingCanvasDeletion
      if (!pending || isConfirming) return
      isConfirming = true
      // The nodes may have changed while the dialog was open, or be gone already.
      const plan = createCanvasDeletionPlan(documentRef.current, pending.plan.windowIds)
      const notice = plan?.productionImpact && PRODUCTION_NOTICE
      const isDone = !plan || (await deleteWithNotice(plan, `${pending.kind}.delete`, notice))
      isConfirming = false
      if (isDone && get().pendingCanvasDeletion === pending) set({ pendingCanvasDeletion: null })
    },
    deleteWindows: async (plan, kind) => (await carryOut(plan, kind)) !== undefined,
    undo() {
      const before = documentRef.current
      const takenIds = undo()
      const after = documentRef.current
      const present = indexWindows(after.windows)
      const missing = takenIds.filter((id) => !present.has(id))
      const plan = createCanvasDeletionPlan(before, missing)
      if (!plan) return takenIds
      const { windowIds } = plan
      const earlier = taken.filter((step) => step.windowIds.some((id) => missing.includes(id)))
      const steps = [...earlier, { windowIds, takeBack: createDeletionUndo(before, after, plan) }]
      taken = steps
      const takeAllBack: DeletionUndo = (latest) => steps.reduceRight((document, { takeBack }) => takeBack(document), latest)
      // No step of its own: what else was undone can still be redone.
      const commit = unrecordedUserCanvasCommit('history.redo')
      offerWayBack(TAKEN_NOTICE, [...new Set(steps.flatMap((step) => step.windowIds))], takeAllBack, commit)
      return takenIds
    },
  }
}

interface Notice {
  message: MessageKey
  description?: MessageKey
  action?: MessageKey
  tone?: 'info'
  /** Milliseconds. */
  duration?: number
}

const PRODUCTION_NOTICE: Notice = {
  message: 'canvas.productionDeleteDialog.deleted',
  description: 'canvas.productionDeleteDialog.undoHint',
}

const TAKEN_NOTICE: Notice = {
  message: 'canvas.undoneWithResults.message',
  description: 'canvas.undoneWithResults.description',
  action: 'canvas.undoneWithResults.bringBack',
  tone: 'info',
  duration: 15_000,
}

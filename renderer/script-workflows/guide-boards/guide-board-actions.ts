import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { recordedCanvasHistoryCommit, unrecordedUserCanvasCommit } from '#schema/canvas/canvas-history-commit'
import { writeGuideBoard } from '#interface-rules/guide-boards/board-node'
import {
  type GuideBoardPlan,
  type GuideBoardRefusal,
  type GuideBoardRequest,
  planGuideBoard,
} from '#interface-rules/guide-boards/board-plan'
import { unlessScriptIsDamaged } from '#schema/canvas/script-shots'
import { toText } from '#schema/record-reading'
import { localizeUserError } from '../../foundation/errors'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { appToast } from '../../foundation/toasts'
import type { CanvasEditor } from '../../workbench/editor/canvas-editor'
import { selectOnlyWindow } from '../../workbench/editor/editor-state'

/** Makes and queues the guide board of a shot, or generates the named one again. Tells the user itself how it went. */
export function generateGuideBoard(editor: CanvasEditor, request: GuideBoardRequest): void {
  try {
    const plan = planGuideBoard(editor.documentRef.current, request)
    if (plan && 'refusal' in plan) refuse(editor, plan)
    else if (plan) queueBoard(editor, plan)
  } catch (error) {
    console.error('Storyboard guide board generation failed.', error)
    appToast.errorFrom(error, localizeUserError(error, editor.get().t, 'common.errors.generationFailed'))
  }
}

/** Then asking for one only leads there. */
export function hasGuideBoard(document: CanvasDocument, request: GuideBoardRequest): boolean {
  const plan = unlessScriptIsDamaged(null, () => planGuideBoard(document, request))
  return plan !== null && 'refusal' in plan && plan.refusal === 'alreadyExists'
}

/** The picture is paid for, and the clip would follow it only when it is paid for again, too. */
export function buysGuideForFinishedClip(editor: CanvasEditor, request: GuideBoardRequest): boolean {
  const plan = unlessScriptIsDamaged(null, () => planGuideBoard(editor.documentRef.current, request))
  return plan !== null && !('refusal' in plan) && toText(plan.video?.data.videoBlobHash) !== ''
}

function queueBoard(editor: CanvasEditor, plan: GuideBoardPlan) {
  const { t, locale, project, generationModeDefault, showAspectRatioId } = editor.get()
  const { document, boardWindowId, runPatch } = writeGuideBoard(editor.documentRef.current, plan, {
    title: interpolateMessage(t('canvas.scriptDialog.guideBoard.nodeTitle'), { shot: plan.shot.index }),
    description: t('canvas.scriptDialog.guideBoard.assetDescription'),
    locale: locale === 'zh' ? 'zh' : 'en',
    worldId: project.activeWorldId ?? undefined,
    defaultMode: generationModeDefault,
    showAspectRatioId,
  })
  if (!editor.saveDocument(document, recordedCanvasHistoryCommit('script.generate-guide-board'))) return
  editor.revealWindows([boardWindowId, ...(plan.standsAtVideo && plan.video ? [plan.video.id] : [])])
  // Apart from the undo step, or redoing it would buy the board again.
  if (editor.updateWindowData(boardWindowId, runPatch, unrecordedUserCanvasCommit('generation.start')))
    appToast.success(t('canvas.scriptDialog.guideBoard.started'))
}

function refuse(editor: CanvasEditor, outcome: GuideBoardRefusal) {
  const { t } = editor.get()
  if (outcome.refusal === 'alreadyExists') {
    editor.set(selectOnlyWindow(outcome.boardWindowId))
    editor.revealWindows([outcome.boardWindowId])
    appToast.info(t('canvas.guideBoardNode.alreadyExists'))
  } else if (outcome.refusal === 'alreadyGenerating') appToast.warning(t('canvas.scriptDialog.guideBoard.alreadyGenerating'))
  else appToast[outcome.refusal === 'sourceLocked' ? 'warning' : 'error'](t(`canvas.guideBoardNode.${outcome.refusal}`))
}

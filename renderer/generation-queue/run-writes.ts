import { type CanvasHistoryCommit, ignoredCanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import {
  awaitsOutcome,
  createFailurePatch,
  findSameRun,
  isResuming,
  type MediaRun,
  toMediaVersion,
} from '#schema/canvas/generation-run/index'
import type { ImageGenerationData, VideoGenerationData } from '#schema/canvas/node-data'
import type { GenerationMode } from '#schema/generation/media-requests'
import { readTechnicalErrorCode, readTechnicalErrorMessage } from '../foundation/errors'
import { isInsufficientCreditsError } from '../generation-controls'
import { captureAnalyticsEvent } from '../library/analytics/analytics'
import { localStore } from '../library/local-store'
import type { CanvasEditor } from '../workbench/editor/canvas-editor'
import { hasLeft, showAfterLeaving, showLeftFailure } from './left-runs'
import { insufficientCreditsDialogOpen } from './queue-state'

export type RunPatch = ImageGenerationData & VideoGenerationData

export function patchRun(
  editor: CanvasEditor,
  { kind, node }: MediaRun,
  patch: RunPatch,
  commit: CanvasHistoryCommit = ignoredCanvasHistoryCommit(kind === 'image' ? 'generation.image-state' : 'system.unspecified'),
): boolean {
  if (!editor.isOpen()) return false
  return kind === 'image' ? editor.updateImageGenerationTaskData(node.id, patch, commit) : editor.updateWindowData(node.id, patch, commit)
}

/** The run as it stands now, while its node still waits for it. Of a project that was left, as it stood last. */
export function findCurrentRun<Run extends MediaRun>(editor: CanvasEditor, run: Run): Run | undefined {
  const now = findSameRun(editor.documentRef.current, run)
  return now && awaitsOutcome(now) ? now : undefined
}

/** Deleted while the run went on. Of a project that was left, nobody can delete it. */
export const isNodeGone = (editor: CanvasEditor, { node }: MediaRun): boolean =>
  !editor.documentRef.current.windows.some(({ id }) => id === node.id)

/** The run whose node shows the result. One that was stopped with nothing to show takes it too: it has been paid for all the same. */
export function findRecipient<Run extends MediaRun>(editor: CanvasEditor, run: Run): Run | undefined {
  const now = findSameRun(editor.documentRef.current, run)
  return now && (now.state.status === 'idle' || awaitsOutcome(now)) ? now : undefined
}

/**
 * Asked right before a request; false when the run was stopped meanwhile. The stored canvas has to say by then that the run has
 * begun: were the program killed while it still said "queued", the next start would buy it again.
 */
export async function clearToSend(editor: CanvasEditor, run: MediaRun): Promise<boolean> {
  if (editor.isOpen() && !isResuming(run)) await editor.flushPersistence()
  return findCurrentRun(editor, run) !== undefined
}

/** For a run whose state holds its result. An unshown one only joins the history. Never rejects. */
export async function recordMediaVersion(editor: CanvasEditor, run: MediaRun, isShown = true): Promise<void> {
  try {
    const version = toMediaVersion(editor.get().project.id, run)
    await (isShown ? localStore()?.upsertCanvasMediaVersion(version) : localStore()?.keepCanvasMediaVersion(version))
  } catch (error) {
    console.error('[TovanStudio][canvas] media version persistence failed', error)
  }
}

/** For a run that ends without an answer. */
export function refuseRun(editor: CanvasEditor, run: MediaRun, generationError: string, generationErrorCode?: string): void {
  patchRun(editor, run, { status: 'failed', failedAt: new Date().toISOString(), generationError, generationErrorCode })
}

export function failRun(editor: CanvasEditor, run: MediaRun, error: unknown): { message: string; code: string | undefined } {
  const lacksCredits = run.state.generationMode === 'cloud' && isInsufficientCreditsError(error)
  const message = lacksCredits ? editor.get().t('canvas.prompt.errors.insufficientCredits') : readTechnicalErrorMessage(error)
  const code = lacksCredits ? 'INSUFFICIENT_CREDITS' : (readTechnicalErrorCode(error) ?? run.state.generationErrorCode)
  const isWritten = patchRun(editor, run, createFailurePatch(run, message, code))
  if (hasLeft(editor)) void showAfterLeaving(editor, run, (now) => showLeftFailure(now, createFailurePatch(now, message, code)))
  if (isWritten && lacksCredits) insufficientCreditsDialogOpen.set(editor, true)
  return { message, code }
}

export function beginGenerationAnalytics(run: MediaRun, mode: GenerationMode) {
  const facts = { media_kind: run.kind, generation_mode: mode, is_recovery: isResuming(run) }
  captureAnalyticsEvent('generation started', facts)
  return {
    complete: () => captureAnalyticsEvent('generation completed', facts),
    fail: (code = 'unknown') => captureAnalyticsEvent('generation failed', { ...facts, error_code: code }),
  }
}

import { findUnavailableConnectedWorldAsset, type WorldReferenceStore } from '#schema/canvas/generation-inputs/index'
import {
  getRunAspectRatioId,
  type ImageRun,
  isResuming,
  isWorldBound,
  listEmptyMentions,
  REFERENCE_MISSING,
} from '#schema/canvas/generation-run/index'
import { isAssetMaterializationRetry, NO_FAILURE } from '#schema/canvas/generation-state/index'
import type { ImageGenerationData } from '#schema/canvas/node-data'
import { readOrderedImageEdit } from '#schema/generation/image-edits'
import { toText } from '#schema/record-reading'
import { type ImageRunSurroundings, prepareImageRequest } from '#interface-rules/image-run/image-request'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import type { CanvasEditor } from '../../workbench/editor/canvas-editor'
import { isCancelledWithReference } from '../lost-references'
import { getPromptLocale, getRunMode } from '../queue-state'
import { beginGenerationAnalytics, clearToSend, failRun, findCurrentRun, isNodeGone, patchRun, refuseRun } from '../run-writes'
import { finishImageRun } from './image-result'
import { markBoundAssetFailed, runQueuedAssetMaterialization, tellWorldOfEnd } from './world-save'

/** Carries a queued image to its end. */
export async function runQueuedImageGeneration(editor: CanvasEditor, run: ImageRun): Promise<void> {
  if (isAssetMaterializationRetry(run.state)) return runQueuedAssetMaterialization(editor, run)
  const { t, project } = editor.get()
  const { capabilities, localStore: store } = window.tovan ?? {}
  if (!capabilities || !store) return refuseRun(editor, run, t('canvas.prompt.errors.capabilityUnavailable'))
  const refusal = findRefusal(editor, run)
  if (refusal) return refuseRun(editor, run, refusal)
  if (isCancelledWithReference(editor, run)) return

  const surroundings = readSurroundings(editor, run, store)
  const { mode, worldId } = surroundings
  patchRun(editor, run, { ...createStartPatch(run), generationMode: mode, worldId })
  const analytics = beginGenerationAnalytics(run, mode)
  try {
    const { request, assembledReferences } = await prepareImageRequest(run, { ...surroundings, document: editor.documentRef.current })
    const unmade = isResuming(run) ? [] : listEmptyMentions(run, editor.documentRef.current, request.referenceImages ?? [])
    if (unmade.length > 0) throw new Error(REFERENCE_MISSING)
    if (!(await clearToSend(editor, run))) {
      if (!isNodeGone(editor, run)) return
      throw new Error('[GENERATION_CANCELED_BEFORE_SUBMISSION] The node was deleted before anything was ordered.')
    }
    patchRun(editor, run, { assembledReferences: assembledReferences && { ...assembledReferences } })
    await finishImageRun(editor, run, await capabilities.generateImage({ ...request, workspaceId: project.workspaceId }))
    analytics.complete()
  } catch (error) {
    const isGone = isNodeGone(editor, run)
    const current = isGone ? run : findCurrentRun(editor, run)
    if (!current) return
    const { message, code } = failRun(editor, current, error)
    if (editor.isOpen()) markBoundAssetFailed(editor, current, message)
    if (isGone || !editor.isOpen()) {
      const end = { status: 'failed' as const, generationStage: 'failed', failedAt: new Date().toISOString() }
      tellWorldOfEnd(editor, current, { ...end, generationError: message, generationErrorCode: code })
    }
    analytics.fail(code)
  }
}

/** The result of a run that is to be resumed, without showing that it is on its way. */
export async function fetchImage(editor: CanvasEditor, run: ImageRun): Promise<void> {
  const { capabilities, localStore: store } = window.tovan ?? {}
  if (!capabilities || !store) return
  const { request } = await prepareImageRequest(run, readSurroundings(editor, run, store))
  await finishImageRun(editor, run, await capabilities.generateImage({ ...request, workspaceId: editor.get().project.workspaceId }))
}

function readSurroundings(editor: CanvasEditor, run: ImageRun, store: WorldReferenceStore): ImageRunSurroundings {
  const { activeWorldId } = editor.get().project
  // The project may have taken another world since the image was ordered for an asset of this one.
  const worldId = (isWorldBound(run.state) ? undefined : activeWorldId) ?? (toText(run.state.worldId) || undefined)
  return { document: editor.documentRef.current, store, mode: getRunMode(editor, run), worldId, locale: getPromptLocale(editor) }
}

function findRefusal(editor: CanvasEditor, run: ImageRun): string | undefined {
  if (readOrderedImageEdit(run.state) || isResuming(run)) return undefined
  const lostAsset = findUnavailableConnectedWorldAsset(run.node.id, editor.documentRef.current)
  return lostAsset && interpolateMessage(editor.get().t('canvas.prompt.errors.worldAssetUnavailable'), { name: lostAsset.title })
}

function createStartPatch(run: ImageRun): ImageGenerationData {
  return {
    ...NO_FAILURE,
    status: 'generating',
    startedAt: new Date().toISOString(),
    completedAt: undefined,
    generationRunId: run.runId,
    generationAspectRatioId: getRunAspectRatioId(run),
    generationPollAttempt: undefined,
    generationProgressUpdatedAt: undefined,
    assetStoreError: undefined,
    ...(isResuming(run)
      ? { generationStage: run.state.generationStage ?? 'submitted' }
      : { generationStage: 'submitting', generationTaskId: undefined, generationProvider: undefined, generationProviderStatus: undefined }),
  }
}

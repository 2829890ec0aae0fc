import { createVideoUpscaleRequest, readMediaRun, type VideoRun } from '#schema/canvas/generation-run/index'
import { failureMessage } from '#schema/generation/technical-message'
import type { ProgressListener } from '#schema/generation/progress'
import type { GeneratedVideoAsset } from '#schema/generation/results'
import { CLOUD_TASK_RECOVERY_REQUIRED } from '#schema/records/generation-task'
import type { JsonRecord } from '#schema/record-reading'
import type { LocalStore } from '../../store'
import { findCanvas, findWindow } from '../canvas/project-canvas'
import { type NodeRun, showBaseVideo, showFailure } from '../canvas/task-node'
import type { ProductionServices } from '../production-services'
import { isCutOff, noteProgress, onCanvas } from './shown-run'

type Services = Pick<ProductionServices, 'localStore' | 'capabilityService'>

/**
 * The video of a clip that is to be larger than its model makes it: the small one is there and is enhanced now, in the same task. Any other
 * is done. Whoever has cancelled doesn't pay for the second step.
 */
export async function enhanceIfPlanned(
  { localStore: store, capabilityService }: Services,
  run: NodeRun | undefined,
  base: GeneratedVideoAsset,
  onProgress: ProgressListener,
): Promise<GeneratedVideoAsset> {
  if (!run || store.tasks.getGenerationTask(run.taskId)?.cancelRequested || !isBaseAwaited(store, run)) return base
  onCanvas(() => showBaseVideo(store, run, { ...base }))
  const enhancement = readVideoRun(store, run)
  if (enhancement?.state.superResolution?.phase !== 'enhancing') return base
  let order: JsonRecord = {}
  try {
    const { workspaceId } = store.tasks.getGenerationTask(run.taskId) ?? {}
    const request = { ...createVideoUpscaleRequest(enhancement), windowId: undefined, workspaceId }
    const enhanced = await capabilityService.generateVideo(request, (event) => {
      order = noteProgress(order, event)
      onProgress(event)
    })
    const { nodeGenerationSettings } = base.generationSource
    return { ...enhanced, generationSource: { nodeGenerationSettings, ...enhanced.generationSource } }
  } catch (error) {
    // It is paid for, and the next sweep collects it.
    if (isCutOff(order, error)) throw new Error(CLOUD_TASK_RECOVERY_REQUIRED, { cause: error })
    onCanvas(() => showFailure(store, run, failureMessage(error)))
    return { ...base, generationSource: { ...base.generationSource, enhancementError: failureMessage(error) } }
  }
}

const isBaseAwaited = (store: LocalStore, run: NodeRun) => {
  const { superResolution: plan, generationRunId } = readVideoRun(store, run)?.state ?? {}
  return plan?.phase === 'generating_base' && plan.baseRunId === generationRunId
}

function readVideoRun(store: LocalStore, { projectId, windowId, taskId }: NodeRun): VideoRun | undefined {
  const canvas = findCanvas(store, projectId)
  const run = readMediaRun(canvas && findWindow(canvas.document, windowId))
  return run?.kind === 'video' && run.state.generationTaskId === taskId ? run : undefined
}

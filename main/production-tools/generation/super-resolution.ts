import { createVideoUpscaleRequest, readMediaRun, readVersionResult, type VideoRun } from '#schema/canvas/generation-run/index'
import { failureMessage } from '#schema/generation/technical-message'
import type { ProgressListener } from '#schema/generation/progress'
import type { GeneratedVideoAsset } from '#schema/generation/results'
import { CLOUD_TASK_RECOVERY_REQUIRED, type LocalGenerationTask } from '#schema/records/generation-task'
import { type JsonRecord, toText } from '#schema/record-reading'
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
  if (!run || store.tasks.getGenerationTask(run.taskId)?.cancelRequested) return base
  if (isBaseAwaited(store, run)) onCanvas(() => showBaseVideo(store, run, { ...base }))
  // After a restart it may be there already, and nothing have been ordered of it.
  else if (!isBaseShown(store, run, base)) return base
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
    return keepBaseVideo(store, run, base, error)
  }
}

/** The small video is paid for and stays, and says why it is no larger. */
export function keepBaseVideo<Video extends { generationSource: JsonRecord }>(
  store: LocalStore,
  run: NodeRun,
  base: Video,
  error: unknown,
): Video {
  const enhancementError = failureMessage(error)
  onCanvas(() => showFailure(store, run, enhancementError))
  return { ...base, generationSource: { ...base.generationSource, enhancementError } }
}

/** The small video of a task that was cut off while it followed the enhancement. */
export function findBaseVideo(store: LocalStore, { projectId, windowId }: NodeRun, { id, providerTaskId }: LocalGenerationTask) {
  const made = store.mediaVersions
    .listCanvasMediaVersions(projectId, windowId)
    .find(({ generationRunId, source }) => generationRunId === id && source === 'generated')
  const base = made && readVersionResult(made)
  const madeBy = toText(base?.generationSource.taskId)
  return madeBy && madeBy !== providerTaskId ? base : undefined
}

const isBaseAwaited = (store: LocalStore, run: NodeRun) => {
  const { superResolution: plan, generationRunId } = readVideoRun(store, run)?.state ?? {}
  return plan?.phase === 'generating_base' && plan.baseRunId === generationRunId
}

const isBaseShown = (store: LocalStore, run: NodeRun, { generationSource }: GeneratedVideoAsset) => {
  const taskId = toText(generationSource.taskId)
  return taskId !== '' && taskId === readVideoRun(store, run)?.state.superResolution?.baseTaskId
}

function readVideoRun(store: LocalStore, { projectId, windowId, taskId }: NodeRun): VideoRun | undefined {
  const canvas = findCanvas(store, projectId)
  const run = readMediaRun(canvas && findWindow(canvas.document, windowId))
  return run?.kind === 'video' && run.state.generationTaskId === taskId ? run : undefined
}

import type { JsonRecord } from '../../record-reading'
import type { CanvasWindow } from '../canvas-document'
import {
  canceledVideoGenerationPatch,
  createNewRunPatch,
  createNewVideoRunPatch,
  stoppedImageGenerationPatch,
} from '../generation-state/index'
import type { ImageGenerationData, VideoGenerationData } from '../node-data'
import { type MediaRun, readMediaRun } from './media-run'

// The main process executes an agent's runs. They live as the interface's own do, but their nodes name the agent's task, by which the
// studio knows it, in place of the provider's, which stands beside it.

type Patch = ImageGenerationData & VideoGenerationData

/** Queues an agent's run. Nothing of the run before stays but its result. */
export function createAgentRunPatch(kind: MediaRun['kind'], taskId: string, queuedAt = new Date().toISOString()): Patch {
  return {
    ...(kind === 'video' ? createNewVideoRunPatch(taskId, queuedAt, {}) : createNewRunPatch(taskId, queuedAt)),
    generationOwner: 'desktop_mcp',
    generationTaskId: taskId,
    generationProviderTaskId: undefined,
    generationProvider: undefined,
    generationProgressUpdatedAt: undefined,
    generationCanceledAt: undefined,
  }
}

/** What a step of the run changes in its node. Nothing when it tells nothing new. */
export function patchAgentRun(node: CanvasWindow, step: (run: MediaRun) => Patch | undefined): JsonRecord | undefined {
  const run = readMediaRun(node)
  const patch = run && step({ ...run, state: { ...run.state, generationTaskId: run.state.generationProviderTaskId } } as MediaRun)
  if (!patch || !('generationTaskId' in patch)) return patch
  const { generationTaskId: generationProviderTaskId, ...own } = patch
  return { ...own, generationProviderTaskId }
}

/** What still arrives for the run only joins the node's history. */
export function createAgentCancelPatch({ kind, state, runId }: MediaRun, now = new Date().toISOString()): Patch {
  const stopped = kind === 'video' ? canceledVideoGenerationPatch(state, runId, now) : stoppedImageGenerationPatch(state, now)
  return { ...stopped, queuedAt: undefined, generationCanceledAt: now }
}

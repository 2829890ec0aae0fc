import { isRecord, toText } from '../../record-reading'
import { createResumeRunPatch, hasResumableOwnKeyTask, isCloudTask, isDesktopMcpGeneration } from '../generation-state/index'
import type { VideoGenerationData } from '../node-data'
import { isUpscaleRun, type MediaRun } from './media-run'

/** The main process carries on the runs of outside agents and of the asset editor by itself. */
export function isRunOfMainProcess({ state, runId }: MediaRun): boolean {
  const { assetEditorTarget, generationRunId = runId } = state.generationSource ?? {}
  // An image from the asset editor leaves its source on the node; a later run from the canvas isn't the editor's for that.
  const isOfAssetEditor = isRecord(assetEditorTarget) && (generationRunId === runId || state.generationOwner !== 'desktop_ui')
  return isOfAssetEditor || isDesktopMcpGeneration(state)
}

/** Whether asking for the run again fetches what exists. Only a cloud video is found without its task, by its run id. */
export function canResumeWithoutPaying(run: MediaRun): boolean {
  const { generationTaskId, generationRunId } = run.state
  const inCloud = isCloudTask(run.state) || isUpscaleRun(run)
  if (!inCloud) return hasResumableOwnKeyTask(run.state)
  return toText(generationTaskId) !== '' || (run.kind === 'video' && toText(generationRunId) !== '')
}

export function createRecoveryPatch(run: MediaRun): VideoGenerationData {
  const { node, state } = run
  return {
    ...createResumeRunPatch(node.id, state),
    ...(state.status === 'generating' && state.generationStage && { generationStage: state.generationStage }),
    ...(run.kind === 'video' && { generationCanCancelBeforeSubmission: undefined }),
    ...(isUpscaleRun(run) && { generationMode: 'cloud' }),
  }
}

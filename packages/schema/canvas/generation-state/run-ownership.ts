import { isVideoUpscaleSource } from '../../generation/upscale-models'
import { type JsonRecord, toRecord, toText } from '../../record-reading'

/** The provider status of a run that waits to follow its task again. */
export const RECOVERING_PROVIDER_STATUS = 'recovering'

/** The main process executes such a run; the interface only shows it. Older states name no owner, but their source tells. */
export function isDesktopMcpGeneration({ generationOwner, generationSource }: JsonRecord): boolean {
  if (generationOwner === 'desktop_mcp' || generationOwner === 'desktop_ui') return generationOwner === 'desktop_mcp'
  const { mcpTaskId, source } = toRecord(generationSource)
  return typeof mcpTaskId === 'string' || source === 'mcp_episode_to_canvas' || source === 'mcp_image_generation'
}

/** Whether the interface may start, recover and stop the run. */
export function canDesktopUiExecuteGeneration(state: JsonRecord): boolean {
  return !isDesktopMcpGeneration(state)
}

/** The id by which the provider knows the run. */
export function readProviderTaskId(state: JsonRecord): string {
  return toText(isDesktopMcpGeneration(state) ? state.generationProviderTaskId : state.generationTaskId)
}

/** Whether the cloud has the run's task. The node's mode may have been changed since, for its next run. */
export function isCloudTask({ generationProvider, generationMode }: JsonRecord): boolean {
  return (toText(generationProvider) || generationMode) === 'cloud'
}

export function isGenerationRunning({ status }: JsonRecord): boolean {
  return status === 'queued' || status === 'generating'
}

/** Queued to resume what the provider already has, not to submit it again. The cloud finds its tasks by run id, too. */
export function isQueuedProviderTaskRecovery(state: JsonRecord): boolean {
  if (state.status !== 'queued' || state.generationProviderStatus !== RECOVERING_PROVIDER_STATUS) return false
  const runId = toText(state.generationRunId)
  return (
    toText(state.generationTaskId) !== '' ||
    isVideoUpscaleSource(state.generationSource, runId) ||
    (state.generationMode === 'cloud' && runId !== '')
  )
}

/** Whether stopping the run is still free. */
export function canDesktopUiCancelBeforeSubmission(state: JsonRecord): boolean {
  if (!canDesktopUiExecuteGeneration(state)) return false
  if (state.status === 'queued') return !state.generationTaskId && !isQueuedProviderTaskRecovery(state)
  return state.status === 'generating' && state.generationCanCancelBeforeSubmission === true
}

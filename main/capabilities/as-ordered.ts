import type { MediaGenerationRequest } from '#schema/generation/media-requests'
import { isRecord, toText } from '#schema/record-reading'
import type { LocalStore } from '../store'

/** A request that only fetches a result tells of it what its order did. The node may have got other words since. */
export function describeAsOrdered<Request extends MediaGenerationRequest & { cloudRecoveryOnly?: boolean }>(
  { tasks }: Pick<LocalStore, 'tasks'>,
  request: Request,
): Request {
  const { runId, resumeTaskId, cloudTaskId, cloudRecoveryOnly } = request
  if (!runId || !(resumeTaskId || cloudTaskId || cloudRecoveryOnly)) return request
  const { prompt, generationSource } = tasks.getSentGenerationTaskOfRun(runId)?.input ?? {}
  return isRecord(generationSource) ? { ...request, prompt: toText(prompt) || request.prompt, generationSource } : request
}

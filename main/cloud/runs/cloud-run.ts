import type { MediaGenerationRequest, PricedRequest } from '#schema/generation/media-requests'
import type { ProgressListener } from '#schema/generation/progress'
import { toText } from '#schema/record-reading'
import type { GenerationOwnership } from '#schema/records/generation-task'
import type { LocalStore } from '../../store'
import type { CloudGenerationClient } from '../api/cloud-generation-client'
import { CloudGenerationError } from '../api/cloud-generation-error'
import type { CloudConnection } from '../cloud-connection'
import type { ImageUploadCache } from '../references/image-upload-cache'
import type { ResultKind } from '../results/generated-assets'
import type { MediaRoutes } from '../results/media-routes'
import { type CloudProgress, createCloudProgress } from '../tasks/cloud-progress'
import type { CloudTaskPollController } from '../tasks/poll-controller'
import { type CompletedCloudTask, waitForCloudTask } from '../tasks/wait-for-task'
import type { UnansweredOrders } from './unanswered-orders'

/** What all runs share. */
export interface CloudServices {
  store: LocalStore
  connection: CloudConnection
  polls: CloudTaskPollController
  routes: MediaRoutes
  uploadCopies: ImageUploadCache
  unansweredOrders: UnansweredOrders
}

export interface CloudRun {
  services: CloudServices
  client: CloudGenerationClient
  ownership: GenerationOwnership
}

export interface MediaRun extends CloudRun {
  modelId: string
  emit: CloudProgress
}

/** Fails without a service and without an account, before anything is sent. */
export function beginCloudRun(services: CloudServices, request: PricedRequest, signal?: AbortSignal): CloudRun {
  const { connection, store } = services
  const client = connection.createClient(connection.readConfig(), request.cloudPricingVersions, signal)
  return { services, client, ownership: store.resolveGenerationOwnership(request.workspaceId, 'cloud_account') }
}

export function beginMediaRun(
  services: CloudServices,
  kind: ResultKind,
  request: MediaGenerationRequest,
  onProgress: ProgressListener,
  signal?: AbortSignal,
): MediaRun {
  const run = beginCloudRun(services, request, signal)
  const modelId = toText(request.cloudModelId) || run.client.config[`${kind}ModelId`]
  return { ...run, modelId, emit: createCloudProgress(kind, request, modelId, onProgress) }
}

export function followTask({ client, services }: CloudRun, taskId: string, emit: CloudProgress = () => {}): Promise<CompletedCloudTask> {
  return waitForCloudTask(client, taskId, emit, services.polls)
}

export function requirePrompt(prompt: string, medium: 'Image' | 'Video'): string {
  if (!prompt.trim()) throw new CloudGenerationError(`${medium} prompt is required.`)
  return prompt.trim()
}

/** What the user has agreed to, as the request's generation source records it. */
export function readAgreedTerms({ generationSource = {} }: MediaGenerationRequest): { maxCredits?: number; upscaleFactor?: number } {
  const { maxCredits, upscaleFactor } = generationSource
  return { maxCredits: typeof maxCredits === 'number' ? maxCredits : undefined, upscaleFactor: Number(upscaleFactor) || undefined }
}

import type { JsonRecord } from '../record-reading'

export type GenerationTaskKind = 'image' | 'video' | 'prompt'
export type GenerationTaskStatus = 'queued' | 'running' | 'completed' | 'failed' | 'canceled'

/** Who asked for a task, where it belongs and who pays. It decides over the task even after the account has changed. */
export interface GenerationOwnership {
  workspaceId: string
  actorType: 'user' | 'anonymous'
  actorId: string | null
  /** Null for work on the user's own providers. */
  billingOwnerId: string | null
}

/** The durable receipt of one generation. */
export interface LocalGenerationTask extends GenerationOwnership {
  id: string
  kind: GenerationTaskKind
  status: GenerationTaskStatus
  input: JsonRecord
  result: JsonRecord | null
  error: string | null
  providerTaskId: string | null
  cancelRequested: boolean
  createdAt: string
  startedAt: string | null
  completedAt: string | null
  updatedAt: string
}

/** It ended before it was sent: no provider has heard of it, and it cost nothing. */
export function hasNeverStarted({ status, startedAt, providerTaskId }: LocalGenerationTask): boolean {
  return (status === 'failed' || status === 'canceled') && startedAt === null && providerTaskId === null
}

export interface GenerationTaskFilter {
  status?: GenerationTaskStatus
  kind?: GenerationTaskKind
  limit?: number
}

export type GenerationOutcome = { result: JsonRecord } | { error: string }

/** The task waits for a result that the cloud already has: nothing is submitted or charged again. */
export const CLOUD_TASK_RECOVERY_REQUIRED =
  '[CLOUD_TASK_RECOVERY_REQUIRED] Desktop tracking was interrupted. Recover the existing cloud result without generating or charging again.'

const OWN_KEY_RECOVERY =
  "The studio was cut off from this task, which the user's own provider has. It fetches the result by itself, at no further charge: read the task again later, and order nothing."

/** As agents read it. What is stored tells of the cloud, whoever has the result. */
export function tellTaskError({ error, input }: Pick<LocalGenerationTask, 'error' | 'input'>): string | undefined {
  const isOwnKey = error === CLOUD_TASK_RECOVERY_REQUIRED && input.generationMode !== 'cloud'
  return isOwnKey ? OWN_KEY_RECOVERY : (error ?? undefined)
}

export const DESKTOP_GENERATION_INTERRUPTED =
  '[DESKTOP_GENERATION_INTERRUPTED] Desktop tracking stopped. This does not confirm a provider failure or a credit refund.'

/** The program ended while the order was still waiting for its turn, or being prepared. */
export const GENERATION_NOT_SENT = '[PROVIDER_SUBMISSION_NOT_SENT] The program ended before the order was sent. Nothing was charged.'

export const PROMPT_GENERATION_INTERRUPTED =
  '[PROMPT_GENERATION_INTERRUPTED] Prompt generation was interrupted. Generate again to start a new request.'

/** In the failure of a prompt that is paid with others: the cloud has made nothing of it, and the same item costs nothing more. */
export const PROMPT_ITEM_UNUSED = '[PROMPT_ITEM_UNUSED]'

/** The same for the last of them, when the cloud has taken none and has paid back all. */
export const PROMPT_BATCH_REFUNDED = '[PROMPT_BATCH_REFUNDED]'

const PROMPT_SUBMISSION_UNKNOWN =
  '[PROVIDER_SUBMISSION_UNKNOWN] Prompt generation was interrupted while the provider worked on it. The prompt may have been paid for.'

/** What a prompt task ends with that nobody works on any more. The cloud knows what it was paid for, a user's own provider doesn't. */
export function interruptionOfPrompt({ status, billingOwnerId }: Pick<LocalGenerationTask, 'status' | 'billingOwnerId'>): string {
  return status === 'running' && billingOwnerId === null ? PROMPT_SUBMISSION_UNKNOWN : PROMPT_GENERATION_INTERRUPTED
}

/** What earlier versions wrote for every interrupted task. */
export const LEGACY_DESKTOP_INTERRUPTED = 'Desktop process stopped before generation completed.'

import { technicalMessage } from '#schema/generation/technical-message'
import type { VideoPromptBillingBatch } from '#schema/generation/text-requests'
import { PROMPT_BATCH_REFUNDED, PROMPT_ITEM_UNUSED } from '#schema/records/generation-task'
import { CloudGenerationError, CloudTaskEndedError } from '../api/cloud-generation-error'
import { refundUnusedVideoPromptBatch, reserveVideoPromptBatch } from '../api/text-task-endpoints'
import { cloudCredentialKey } from '../cloud-config'
import type { CloudRun } from './cloud-run'

interface OpenBatch {
  itemCount: number
  reservation: Promise<void>
  attempted: Set<string>
  isUsed: boolean
}

/** The prompts of one script are paid as one: reserved by the first item, and refunded when no item was submitted. */
export class PromptBillingBatches {
  readonly #open = new Map<string, OpenBatch>()

  async submitItem(run: CloudRun, batch: VideoPromptBillingBatch, submit: () => Promise<string>): Promise<string> {
    const { client, services } = run
    const key = `${cloudCredentialKey(client.config)}\n${batch.id}`
    const open = this.#open.get(key) ?? this.#reserve(key, run, batch)
    if (open.itemCount !== batch.itemCount) throw new CloudGenerationError('Prompt batch item count changed during submission.')
    await open.reservation
    const [submission] = await Promise.allSettled([submit()])
    open.isUsed ||= submission.status === 'fulfilled'
    open.attempted.add(batch.itemId)
    const isUnused = open.attempted.size >= open.itemCount && this.#close(key, open) && !open.isUsed
    if (isUnused) await services.connection.submitTask(() => refundUnusedVideoPromptBatch(client, batch.id))
    if (submission.status === 'fulfilled') return submission.value
    throw withNote(submission.reason, isUnused ? PROMPT_BATCH_REFUNDED : PROMPT_ITEM_UNUSED)
  }

  #reserve(key: string, { client, services, ownership }: CloudRun, batch: VideoPromptBillingBatch): OpenBatch {
    const reservation = services.connection.submitTask(() => reserveVideoPromptBatch(client, batch, ownership.workspaceId))
    const open = { itemCount: batch.itemCount, reservation, attempted: new Set<string>(), isUsed: false }
    this.#open.set(key, open)
    reservation.catch(() => this.#close(key, open))
    return open
  }

  #close(key: string, open: OpenBatch): boolean {
    return this.#open.get(key) === open && this.#open.delete(key)
  }
}

/** The cloud gives nothing back for a prompt of a batch that it has failed to write, but writes it when the same item is sent again. */
export function tellUnusedItem(error: unknown): never {
  throw error instanceof CloudTaskEndedError ? withNote(error, PROMPT_ITEM_UNUSED) : error
}

/** Only the most exact text of an error reaches the interface. */
function withNote(error: unknown, note: string): unknown {
  return error instanceof Error ? Object.assign(error, { detail: `${technicalMessage(error)} ${note}` }) : error
}

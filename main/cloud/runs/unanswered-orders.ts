import { createHash } from 'node:crypto'
import { mkdir, readdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { UNCONFIRMED_CLOUD_CODES } from '#schema/canvas/generation-state/cloud-task-recovery'
import { normalizeGenerationError } from '#schema/generation/generation-error'
import { isMissingFile, replacePrivateFile } from '../../platform/private-files'
import { CloudTaskEndedError, hasStatus, isTransientCloudHttpError } from '../api/cloud-generation-error'

/**
 * The texts that were ordered and haven't arrived, each with the key under which the service knows its order. The same order, given
 * again after a lost connection or a restart, has the same key, and the service answers with the task that is paid for.
 */
export class UnansweredOrders {
  readonly #folder: string
  /** By key, the tasks that are being followed. */
  readonly #tasks = new Map<string, string>()

  constructor(folder: string) {
    this.#folder = folder
  }

  async carryOut<Result>(order: object, newKey: string, work: (key: string) => Promise<Result>): Promise<Result> {
    const path = join(this.#folder, createHash('sha256').update(JSON.stringify(order)).digest('hex'))
    const key = (await readFile(path, 'utf8').catch(tellUnlessMissing)) || newKey
    await mkdir(this.#folder, { recursive: true, mode: 0o700 })
      .then(() => replacePrivateFile(path, key))
      .catch(tellUnlessMissing)
    try {
      const result = await work(key)
      await this.#forget(key)
      return result
    } catch (error) {
      if (!mayStillArrive(error)) await this.#forget(key)
      throw error
    } finally {
      this.#tasks.delete(key)
    }
  }

  noteTask(key: string, taskId: string): void {
    this.#tasks.set(key, taskId)
  }

  /** The user has cancelled it, and whoever gives the same order now wants a new one. */
  async forgetTask(taskId: string): Promise<void> {
    for (const [key, followed] of this.#tasks) if (followed === taskId) await this.#forget(key)
  }

  /** A run that is taken up after a restart may have worded its order anew, and has left the first one here. */
  async #forget(key: string): Promise<void> {
    for (const name of await readdir(this.#folder).catch(() => [])) {
      const path = join(this.#folder, name)
      if ((await readFile(path, 'utf8').catch(tellUnlessMissing)) === key) await rm(path, { force: true }).catch(tellUnlessMissing)
    }
  }
}

/** The service hasn't said that it refuses the order, or that its task is over. */
function mayStillArrive(error: unknown): boolean {
  if (error instanceof CloudTaskEndedError) return false
  const isUnconfirmed = UNCONFIRMED_CLOUD_CODES.has(normalizeGenerationError(error).code)
  return isUnconfirmed || isTransientCloudHttpError(error) || hasStatus(error, 401)
}

/** Whatever happens here, the order itself goes on. */
function tellUnlessMissing(error: unknown): void {
  if (!isMissingFile(error)) console.warn('[cloud] The key of a text order could not be kept.', error)
}

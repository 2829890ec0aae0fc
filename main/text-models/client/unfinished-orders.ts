import { createHash } from 'node:crypto'
import { mkdir, readdir, readFile, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { createQueue, replacePrivateFile } from '../../platform/private-files'
import type { ModelAnswer } from './transports'

/** Gives the answer that is paid for already, or else asks. */
export type RecallAnswer = (question: unknown, ask: () => Promise<ModelAnswer>) => Promise<ModelAnswer>

const MAX_AGE_MS = 7 * 24 * 60 * 60 * 1000
/** Whoever gives an order stores its result at once, but a busy machine takes a moment. */
const STORING_MS = 10_000

/**
 * Keeps the answers of orders that take several, each until the order's result has been stored. Those that are left when the
 * program starts belong to orders that ended with it: the same order, given again, buys only what is missing.
 */
export class UnfinishedOrders {
  readonly #folder: string
  readonly #storingMs: number
  readonly #inTurn = createQueue()
  /** The answers of the order that has kept each last. */
  readonly #keptWith = new Map<string, ReadonlySet<string>>()
  #left: Promise<Set<string>> | undefined

  constructor(folder: string, storingMs = STORING_MS) {
    this.#folder = folder
    this.#storingMs = storingMs
  }

  async carryOut<Result>(runId: string | undefined, order: (recall: RecallAnswer) => Promise<Result>): Promise<Result> {
    this.#left ??= this.#findLeft()
    const left = await this.#left
    const names = new Set<string>()
    let hasEnded = false
    let storingMs = 0
    try {
      const result = await order(async (question, ask) => {
        const name = nameAnswer(question, runId)
        const known = left.has(name) ? await this.#read(name) : undefined
        const answer = known ?? (await ask())
        await this.#inTurn(async () => {
          if (hasEnded) return
          names.add(name)
          this.#keptWith.set(name, names)
          if (!known) await replacePrivateFile(join(this.#folder, name), JSON.stringify(answer))
        }).catch(warn)
        return answer
      })
      storingMs = this.#storingMs
      return result
    } finally {
      hasEnded = true
      for (const name of names) left.delete(name)
      if (storingMs > 0) setTimeout(() => void this.#forget(names), storingMs).unref()
      else await this.#forget(names)
    }
  }

  #forget(names: ReadonlySet<string>): Promise<void> {
    return this.#inTurn(async () => {
      for (const name of names) {
        if (this.#keptWith.get(name) !== names) continue
        this.#keptWith.delete(name)
        await rm(join(this.#folder, name), { force: true })
      }
    }).catch(warn)
  }

  async #findLeft(): Promise<Set<string>> {
    const left = new Set<string>()
    try {
      await mkdir(this.#folder, { recursive: true, mode: 0o700 })
      for (const name of await readdir(this.#folder)) {
        const path = join(this.#folder, name)
        if (Date.now() - (await stat(path)).mtimeMs > MAX_AGE_MS) await rm(path, { force: true })
        else left.add(name)
      }
    } catch (error) {
      warn(error)
    }
    return left
  }

  async #read(name: string): Promise<ModelAnswer | undefined> {
    try {
      return JSON.parse(await readFile(join(this.#folder, name), 'utf8')) as ModelAnswer
    } catch (error) {
      warn(error)
      return undefined
    }
  }
}

/** A question may name its run, and an order that is given again has another. */
function nameAnswer(question: unknown, runId: string | undefined): string {
  const text = JSON.stringify(question)
  return createHash('sha256')
    .update(runId ? text.replaceAll(runId, '') : text)
    .digest('hex')
}

/** Whatever happens here, the order itself goes on. */
function warn(error: unknown): void {
  console.warn('[text model] answers of an unfinished order could not be kept', error)
}

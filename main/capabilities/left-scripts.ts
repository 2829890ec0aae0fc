import { createHash } from 'node:crypto'
import { mkdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { GenerationProgressEvent, ProgressListener } from '#schema/generation/progress'
import type { ScriptGenerationResult } from '#schema/generation/results'
import type { ScriptGenerationRequest } from '#schema/generation/text-requests'
import { toRecord, toText } from '#schema/record-reading'
import { createQueue, isMissingFile, replacePrivateFile } from '../platform/private-files'
import { SETTLED_RUN_RETENTION_MS } from './generation-run-registry'

type Write = (emit: ProgressListener) => Promise<ScriptGenerationResult>

interface Writing {
  fileName: string
  answer: Promise<ScriptGenerationResult>
  /** Changes with whoever waits for it. */
  tell: ProgressListener
  latest?: GenerationProgressEvent
  isLeft: boolean
}

/**
 * The scripts that nobody waits for any more, although they are being written or have arrived, and are paid for. The next order of the
 * same story with the same settings gets them, also after a restart.
 */
export class LeftScripts {
  readonly #folder: string
  readonly #inTurn = createQueue()
  /** By the run id of whoever waits, or was the last to wait. */
  readonly #writings = new Map<string, Writing>()

  constructor(folder: string) {
    this.#folder = folder
  }

  /** `writer` tells whose model writes it, and for whom. */
  async carryOut(request: ScriptGenerationRequest, writer: object, listener: ProgressListener, write: Write) {
    const { windowId } = request
    const runId = toText(request.runId)
    const fileName = nameOrder(request, writer)
    // Who follows a task has its own answer coming.
    const isOrder = !toText(request.cloudTaskId)
    const [leftId, left] = [...this.#writings].find(([, other]) => isOrder && other.isLeft && other.fileName === fileName) ?? []
    if (left) {
      this.#writings.delete(leftId!)
      left.isLeft = false
    }
    const kept = isOrder ? await this.#take(fileName) : undefined
    const writing = left ?? begin(fileName, kept ? async () => kept : write)
    writing.tell = (event) => listener({ ...event, runId: request.runId, windowId })
    if (writing.latest) writing.tell(writing.latest)
    this.#writings.set(runId, writing)
    const forget = () => this.#writings.get(runId) === writing && this.#writings.delete(runId)
    try {
      const answer = await writing.answer
      setTimeout(forget, SETTLED_RUN_RETENTION_MS).unref()
      return answer
    } catch (error) {
      forget()
      throw error
    }
  }

  /** Also for a moment after the answer has been given. */
  leave(runId: string, isLeft: boolean): void {
    const writing = this.#writings.get(runId)
    if (!writing || writing.isLeft === isLeft) return
    writing.isLeft = isLeft
    const settle = (answer: ScriptGenerationResult) =>
      writing.isLeft ? this.#keep(writing.fileName, answer) : this.#remove(writing.fileName)
    writing.answer.then(
      (answer) => this.#inTurn(() => settle(answer)).catch(warnUnlessMissing),
      () => {},
    )
  }

  /** The user has cancelled it, and whoever orders the same now wants a new one. */
  forgetTask(taskId: string): void {
    for (const [runId, { latest }] of this.#writings) if (latest?.taskId === taskId) this.#writings.delete(runId)
  }

  #take(fileName: string): Promise<ScriptGenerationResult | undefined> {
    return this.#inTurn(async () => {
      const text = await readFile(join(this.#folder, fileName), 'utf8')
      await this.#remove(fileName)
      return JSON.parse(text) as ScriptGenerationResult
    }).catch(warnUnlessMissing)
  }

  async #keep(fileName: string, answer: ScriptGenerationResult): Promise<void> {
    await mkdir(this.#folder, { recursive: true, mode: 0o700 })
    await replacePrivateFile(join(this.#folder, fileName), JSON.stringify(answer))
  }

  #remove(fileName: string): Promise<void> {
    return rm(join(this.#folder, fileName), { force: true })
  }
}

function begin(fileName: string, write: Write): Writing {
  const writing: Writing = { fileName, isLeft: false, tell: () => {}, answer: undefined! }
  writing.answer = write((event) => {
    writing.latest = event
    writing.tell(event)
  })
  return writing
}

/** All that the user says about a script. What its World has come to hold since makes no other order of it. */
function nameOrder(request: ScriptGenerationRequest, writer: object): string {
  const { runId: _run, windowId: _node, cloudTaskId: _task, cloudPricingVersions: _prices, worldContext, ...order } = request
  const told = JSON.stringify([writer, { ...order, worldId: toRecord(worldContext).worldId }])
  return `${createHash('sha256').update(told).digest('hex')}.json`
}

/** Whatever happens here, the order itself goes on. */
function warnUnlessMissing(error: unknown): undefined {
  if (!isMissingFile(error)) console.warn('[generation] A script that nobody waits for could not be kept.', error)
}

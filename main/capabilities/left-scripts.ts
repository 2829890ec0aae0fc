import { createHash } from 'node:crypto'
import { mkdir, readdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { GenerationProgressEvent, ProgressListener } from '#schema/generation/progress'
import type { ScriptGenerationResult } from '#schema/generation/results'
import type { ScriptGenerationRequest } from '#schema/generation/text-requests'
import { toRecord, toText } from '#schema/record-reading'
import { createQueue, isMissingFile, replacePrivateFile } from '../platform/private-files'

type Write = (emit: ProgressListener) => Promise<ScriptGenerationResult>

interface Writing {
  order: string
  fileName: string
  answer: Promise<ScriptGenerationResult>
  /** Changes with whoever waits for it. */
  tell: ProgressListener
  latest?: GenerationProgressEvent
}

/**
 * The storyboards that are paid for and that no page has stored yet, because the user has stopped waiting or the program has ended. Each has a
 * file of its own. The next order of the same story with the same settings gets one that no other node waits for, and again until a page tells
 * that it has it on the disk.
 */
export class LeftScripts {
  readonly #folder: string
  readonly #inTurn = createQueue()
  /** What is still being written, by the run that waits, or was the last to wait. */
  readonly #writings = new Map<string, Writing>()
  /** The runs that nobody waits for. A page may tell so before its order is here. */
  readonly #leftRuns = new Set<string>()
  /** Who has ordered or got what a file holds, or is to hold. */
  readonly #takers = new Map<string, Pick<ScriptGenerationRequest, 'runId' | 'windowId'>>()

  constructor(folder: string) {
    this.#folder = folder
  }

  /** `writer` tells whose model writes it, and for whom. */
  async carryOut(request: ScriptGenerationRequest, writer: object, listener: ProgressListener, write: Write) {
    const { windowId } = request
    const runId = toText(request.runId)
    // Of anything else no page tells that it's stored.
    if (!runId || request.responseMode !== 'text_parallel_pipeline') return write(listener)
    const order = nameOrder(request, writer)
    // Who follows a task has its own answer coming.
    const isOrder = !toText(request.cloudTaskId)
    const left = isOrder ? this.#findLeft(order) : undefined
    const kept = isOrder && !left ? await this.#take(order, request) : undefined
    if (kept) return kept
    if (isOrder && !left && request.isWritten)
      throw Object.assign(new Error('The storyboard is gone.'), { code: 'GENERATION_PRICE_CHANGED' })

    if (left) this.#writings.delete(left.runId)
    const writing = left?.writing ?? this.#begin(order, runId, write)
    this.#takers.set(writing.fileName, { runId, windowId })
    writing.tell = (event) => listener({ ...event, runId: request.runId, windowId })
    if (writing.latest) writing.tell(writing.latest)
    this.#writings.set(runId, writing)
    try {
      return await writing.answer
    } finally {
      if (this.#writings.get(runId) === writing) this.#writings.delete(runId)
    }
  }

  /** Whether this very order gets a storyboard that is paid for. */
  async has(request: ScriptGenerationRequest, writer: object): Promise<boolean> {
    const order = nameOrder(request, writer)
    return this.#findLeft(order) !== undefined || (await this.#inTurn(() => this.#findFile(order, request))) !== undefined
  }

  leave(runId: string, isLeft: boolean): void {
    if (isLeft) this.#leftRuns.add(runId)
    else this.#leftRuns.delete(runId)
  }

  /** The page has the run's storyboard on the disk, or can't use it. */
  async settle(runId: string): Promise<void> {
    for (const [fileName, taker] of this.#takers) {
      if (taker.runId !== runId) continue
      await this.#inTurn(() => rm(join(this.#folder, fileName), { force: true })).catch(warnUnlessMissing)
      this.#takers.delete(fileName)
    }
  }

  /** The user has cancelled it, and whoever orders the same now wants a new one. */
  forgetTask(taskId: string): void {
    for (const [runId, { latest }] of this.#writings) if (latest?.taskId === taskId) this.#writings.delete(runId)
  }

  #findLeft(order: string) {
    for (const [runId, writing] of this.#writings) if (writing.order === order && this.#leftRuns.has(runId)) return { runId, writing }
    return undefined
  }

  #begin(order: string, runId: string, write: Write): Writing {
    const fileName = nameFile(order, runId)
    const writing: Writing = { order, fileName, tell: () => {}, answer: undefined! }
    const emit: ProgressListener = (event) => {
      writing.latest = event
      writing.tell(event)
    }
    writing.answer = write(emit).then(async (answer) => {
      const isForgotten = !new Set(this.#writings.values()).has(writing)
      if (!isForgotten) await this.#inTurn(() => this.#keep(fileName, answer)).catch(warnUnlessMissing)
      return answer
    })
    return writing
  }

  #take(order: string, { runId, windowId }: ScriptGenerationRequest): Promise<ScriptGenerationResult | undefined> {
    return this.#inTurn(async () => {
      const fileName = await this.#findFile(order, { runId, windowId })
      if (fileName === undefined) return undefined
      const answer = JSON.parse(await readFile(join(this.#folder, fileName), 'utf8')) as ScriptGenerationResult
      this.#takers.set(fileName, { runId, windowId })
      return answer
    }).catch(warnUnlessMissing)
  }

  /** After a restart a run finds what it has paid for itself, beside that of another node. */
  async #findFile(order: string, { runId, windowId }: Pick<ScriptGenerationRequest, 'runId' | 'windowId'>): Promise<string | undefined> {
    const names = (await readdir(this.#folder).catch(() => [])).filter((name) => name.startsWith(order))
    const isFree = (name: string) => {
      const taker = this.#takers.get(name)
      return !taker || taker.windowId === windowId || this.#leftRuns.has(toText(taker.runId))
    }
    return names.find((name) => name === nameFile(order, toText(runId))) ?? names.find(isFree)
  }

  async #keep(fileName: string, answer: ScriptGenerationResult): Promise<void> {
    await mkdir(this.#folder, { recursive: true, mode: 0o700 })
    await replacePrivateFile(join(this.#folder, fileName), JSON.stringify(answer))
  }
}

/** All that the user says about a script. What its World has come to hold since makes no other order of it. */
function nameOrder(request: ScriptGenerationRequest, writer: object): string {
  const {
    runId: _run,
    windowId: _node,
    cloudTaskId: _task,
    cloudPricingVersions: _prices,
    isWritten: _shown,
    worldContext,
    ...order
  } = request
  const told = JSON.stringify([writer, { ...order, worldId: toRecord(worldContext).worldId }])
  return hash(told)
}

const nameFile = (order: string, runId: string) => `${order}-${hash(runId)}.json`

const hash = (text: string) => createHash('sha256').update(text).digest('hex')

/** Whatever happens here, the order itself goes on. */
function warnUnlessMissing(error: unknown): undefined {
  if (!isMissingFile(error)) console.warn('[generation] A script that no page has stored could not be kept.', error)
}

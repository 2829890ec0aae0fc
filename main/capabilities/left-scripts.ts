import { createHash } from 'node:crypto'
import { mkdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { GenerationProgressEvent, ProgressListener } from '#schema/generation/progress'
import type { ScriptGenerationResult } from '#schema/generation/results'
import type { ScriptGenerationRequest } from '#schema/generation/text-requests'
import { toRecord, toText } from '#schema/record-reading'
import { createQueue, isMissingFile, replacePrivateFile } from '../platform/private-files'

type Write = (emit: ProgressListener) => Promise<ScriptGenerationResult>

interface Writing {
  fileName: string
  answer: Promise<ScriptGenerationResult>
  /** Changes with whoever waits for it. */
  tell: ProgressListener
  latest?: GenerationProgressEvent
}

/**
 * The storyboards that are paid for and that no page has stored yet, because the user has stopped waiting or the program has ended. The next
 * order of the same story with the same settings gets them, and again until a page tells that it has one on the disk.
 */
export class LeftScripts {
  readonly #folder: string
  readonly #inTurn = createQueue()
  /** What is still being written, by the run that waits, or was the last to wait. */
  readonly #writings = new Map<string, Writing>()
  /** The runs that nobody waits for. A page may tell so before its order is here. */
  readonly #leftRuns = new Set<string>()
  readonly #fileNames = new Map<string, string>()

  constructor(folder: string) {
    this.#folder = folder
  }

  /** `writer` tells whose model writes it, and for whom. */
  async carryOut(request: ScriptGenerationRequest, writer: object, listener: ProgressListener, write: Write) {
    const { windowId } = request
    const runId = toText(request.runId)
    // Of anything else no page tells that it's stored.
    if (!runId || request.responseMode !== 'text_parallel_pipeline') return write(listener)
    const fileName = nameOrder(request, writer)
    this.#fileNames.set(runId, fileName)
    // Who follows a task has its own answer coming.
    const isOrder = !toText(request.cloudTaskId)
    const left = isOrder ? this.#findLeft(fileName) : undefined
    const kept = isOrder && !left ? await this.#read(fileName) : undefined
    if (kept) return kept
    if (isOrder && !left && request.isWritten)
      throw Object.assign(new Error('The storyboard is gone.'), { code: 'GENERATION_PRICE_CHANGED' })

    if (left) this.#writings.delete(left.runId)
    const writing = left?.writing ?? this.#begin(fileName, write)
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
    const fileName = nameOrder(request, writer)
    return this.#findLeft(fileName) !== undefined || (await this.#read(fileName)) !== undefined
  }

  leave(runId: string, isLeft: boolean): void {
    if (isLeft) this.#leftRuns.add(runId)
    else this.#leftRuns.delete(runId)
  }

  /** The page has the run's storyboard on the disk, or can't use it. */
  async settle(runId: string): Promise<void> {
    const fileName = this.#fileNames.get(runId)
    if (fileName) await this.#inTurn(() => rm(join(this.#folder, fileName), { force: true })).catch(warnUnlessMissing)
  }

  /** The user has cancelled it, and whoever orders the same now wants a new one. */
  forgetTask(taskId: string): void {
    for (const [runId, { latest }] of this.#writings) if (latest?.taskId === taskId) this.#writings.delete(runId)
  }

  #findLeft(fileName: string) {
    for (const [runId, writing] of this.#writings) if (writing.fileName === fileName && this.#leftRuns.has(runId)) return { runId, writing }
    return undefined
  }

  #begin(fileName: string, write: Write): Writing {
    const writing: Writing = { fileName, tell: () => {}, answer: undefined! }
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

  #read(fileName: string): Promise<ScriptGenerationResult | undefined> {
    return this.#inTurn(async () => JSON.parse(await readFile(join(this.#folder, fileName), 'utf8')) as ScriptGenerationResult).catch(
      warnUnlessMissing,
    )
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
  return `${createHash('sha256').update(told).digest('hex')}.json`
}

/** Whatever happens here, the order itself goes on. */
function warnUnlessMissing(error: unknown): undefined {
  if (!isMissingFile(error)) console.warn('[generation] A script that no page has stored could not be kept.', error)
}

import type { Worker } from 'node:worker_threads'
import type { PreviewAnswer, PreviewJob } from './image-preview-worker'

/** Each takes one of the few threads on which the program reads and writes its files. */
const MAX_CONCURRENT_PREPARATIONS = 3
const IDLE_STOP_MS = 30_000

/** Has previews made on a thread that runs only while it is needed. */
export class ImagePreviewQueue {
  readonly #startWorker: () => Promise<Worker>
  readonly #answers = new Map<string, (answer: Omit<PreviewAnswer, 'id'>) => void>()
  readonly #waiting: (() => void)[] = []
  #running = 0
  #worker: Promise<Worker> | null = null
  #idleStop: NodeJS.Timeout | undefined

  constructor(startWorker: () => Promise<Worker>) {
    this.#startWorker = startWorker
  }

  /** The thread takes the jobs in their order. A job fails when its image can't be read or when the thread ends. */
  async prepare(job: PreviewJob): Promise<void> {
    if (this.#running === MAX_CONCURRENT_PREPARATIONS) await new Promise<void>((resolve) => this.#waiting.push(resolve))
    else this.#running += 1
    clearTimeout(this.#idleStop)
    try {
      const worker = await (this.#worker ??= this.#start())
      const { error } = await new Promise<Omit<PreviewAnswer, 'id'>>((resolve) => {
        this.#answers.set(job.id, resolve)
        worker.postMessage(job)
      })
      if (error !== undefined) throw new Error(error)
    } finally {
      this.#answers.delete(job.id)
      const next = this.#waiting.shift()
      if (next) next()
      else this.#running -= 1
      if (this.#running === 0) this.#idleStop = setTimeout(() => this.#stop(), IDLE_STOP_MS).unref()
    }
  }

  #start(): Promise<Worker> {
    const started = this.#startWorker().then((worker) => {
      worker.on('message', ({ id, error }: PreviewAnswer) => this.#answers.get(id)?.({ error }))
      worker.on('error', (error) => end(String(error)))
      worker.on('exit', () => end('Image preview worker exited.'))
      // Comes last, since a new listener for messages undoes it.
      worker.unref()
      return worker
    })
    const end = (error: string) => {
      if (this.#worker !== started) return
      this.#worker = null
      for (const answer of this.#answers.values()) answer({ error })
    }
    started.catch(end)
    return started
  }

  #stop(): void {
    const stopped = this.#worker
    this.#worker = null
    void stopped?.then((worker) => worker.terminate())
  }
}

import { randomUUID } from 'node:crypto'
import { Refusal, type Route } from '../loopback-service'
import { makeSampleClip, makeSamplePicture, type SampleClip, type SamplePicture, wordResult } from '../sample-media'

export interface MediaTask {
  id: string
  /** Of its result, on the service's own origin. */
  path: string
  state: 'running' | 'done' | 'failed'
  reason?: string
}

interface Size {
  width: number
  height: number
}

const PIXELS = { '480p': 864 * 480, '720p': 1280 * 720, '1080p': 1920 * 1080 }
const LONG_SIDES = { '1K': 1024, '1.5K': 1536, '2K': 2048, '3K': 3072, '4K': 3840 }

/** The tasks of one media service and the files that it serves. */
export class MediaDesk {
  /** How many status reads find a new task running. */
  runningPolls = 0
  /** How many status reads don't find a new task: not every machine of a service hears of it at once. */
  unknownPolls = 0
  /** How many addresses of results have expired when they are told. Only another status read brings a new one. */
  expiredAddresses = 0
  readonly #failures: string[] = []
  readonly #tasks = new Map<string, MediaTask & { pollsLeft: number; unknownLeft: number }>()
  readonly #files = new Map<string, { type: string; read(): Promise<Uint8Array> }>()
  #serial = 0

  /** Results are open to whoever knows their address, as on a real storage service. */
  readonly routes: Route[] = [
    { method: 'GET', path: /^\/results\/.+/, step: 'download', answer: ({ url }) => this.serve(url.pathname + url.search) },
    { method: 'GET', path: /^\/uploads\/.+/, step: 'read-upload', answer: ({ url }) => this.serve(url.pathname) },
  ]

  /** The next task is accepted and then fails. */
  failNextTask(reason: string): void {
    this.#failures.push(reason)
  }

  picture(prompt: string, picture: Omit<SamplePicture, 'label'>): Promise<Buffer> {
    return makeSamplePicture({ ...this.#wording(prompt, 'Picture'), ...picture })
  }

  startPicture(prompt: string, picture: Omit<SamplePicture, 'label'>): MediaTask {
    const format = picture.format ?? 'png'
    return this.#start(`image/${format}`, format, () => this.picture(prompt, picture))
  }

  startClip(prompt: string, clip: Omit<SampleClip, 'label'>): MediaTask {
    const wording = this.#wording(prompt, 'Clip')
    return this.#start('video/mp4', 'mp4', () => makeSampleClip({ ...wording, ...clip }))
  }

  keepUpload(name: string, type: string, bytes: Uint8Array): string {
    const path = `/uploads/${encodeURIComponent(name)}`
    this.#files.set(path, { type, read: async () => bytes })
    return path
  }

  poll(id: string | null | undefined): MediaTask {
    const task = this.find(id)
    if (task.unknownLeft-- > 0) throw new Refusal(404, `The task ${id} was not found.`)
    if (task.pollsLeft-- <= 0) task.state = task.reason ? 'failed' : 'done'
    return task.state === 'done' && this.expiredAddresses-- > 0 ? { ...task, path: `${task.path}?expired` } : task
  }

  find(id: string | null | undefined) {
    const task = this.#tasks.get(id ?? '')
    if (!task) throw new Refusal(404, `The task ${id} was not found.`)
    return task
  }

  async serve(path: string) {
    if (path.endsWith('?expired')) throw new Refusal(403, 'Request has expired.')
    const file = this.#files.get(path)
    if (!file) throw new Refusal(404, 'No such file.')
    return { headers: { 'content-type': file.type }, body: await file.read() }
  }

  #start(type: string, extension: string, make: () => Promise<Buffer>): MediaTask {
    const id = randomUUID()
    const path = `/results/${id}.${extension}`
    const task = {
      id,
      path,
      state: 'running' as const,
      reason: this.#failures.shift(),
      pollsLeft: this.runningPolls,
      unknownLeft: this.unknownPolls,
    }
    let made: Promise<Buffer> | undefined
    this.#tasks.set(id, task)
    this.#files.set(path, { type, read: () => (made ??= make()) })
    return task
  }

  #wording(prompt: string, noun: string) {
    this.#serial += 1
    return wordResult(prompt, this.#serial, noun)
  }
}

/** "auto" and "adaptive" give 16:9. */
export function pictureSize(resolution: string, aspectRatio: unknown): Size {
  const ratio = readRatio(aspectRatio)
  const side = LONG_SIDES[resolution as keyof typeof LONG_SIDES]
  return ratio >= 1 ? { width: side, height: Math.round(side / ratio) } : { width: Math.round(side * ratio), height: side }
}

export function clipSize(resolution: string, aspectRatio: unknown): Size {
  const ratio = readRatio(aspectRatio)
  const height = Math.sqrt(PIXELS[resolution as keyof typeof PIXELS] / ratio)
  return { width: 2 * Math.round((height * ratio) / 2), height: 2 * Math.round(height / 2) }
}

function readRatio(aspectRatio: unknown): number {
  const [width = 0, height = 0] = String(aspectRatio).split(':').map(Number)
  return width > 0 && height > 0 ? width / height : 16 / 9
}

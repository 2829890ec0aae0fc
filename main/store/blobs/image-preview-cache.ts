import { mkdir, stat, utimes } from 'node:fs/promises'
import { join } from 'node:path'
import type { Worker } from 'node:worker_threads'
import { ImagePreviewQueue } from './image-preview-queue'
import { prunePreviews } from './prune-previews'

/** How large the longer side of a preview is at most, in pixels. */
export const imagePreviewDimensions = { thumbnail: 384, preview: 1024 } as const

export type ImagePreviewDetail = keyof typeof imagePreviewDimensions

/** The times of last use are this exact, so that looking at previews seldom writes. */
const USE_GRAIN_MS = 60 * 60_000
const PRUNE_DELAY_MS = 30_000

/** Small WebP copies of images, kept on disk until others need the room. */
export class ImagePreviewCache {
  readonly #folder: string
  readonly #queue: ImagePreviewQueue
  readonly #requests = new Map<string, Promise<string>>()
  #isPruneDue = false

  constructor(folder: string, startWorker: () => Promise<Worker> = startPreviewWorker) {
    this.#folder = folder
    this.#queue = new ImagePreviewQueue(startWorker)
    this.#schedulePrune()
  }

  /** The preview's path when there is one already. */
  async find(blobHash: string, detail: ImagePreviewDetail): Promise<string | null> {
    const path = join(this.#folder, previewName(blobHash, detail))
    const found = await stat(path).catch(() => null)
    if (!found?.size) return null
    const now = new Date()
    if (now.getTime() - found.mtimeMs > USE_GRAIN_MS) void utimes(path, now, now).catch(() => {})
    return path
  }

  /** The preview's path; makes the preview when there is none. */
  get(blobHash: string, sourcePath: string, detail: ImagePreviewDetail): Promise<string> {
    const name = previewName(blobHash, detail)
    const running = this.#requests.get(name)
    if (running) return running
    const request = this.#findOrMake(blobHash, sourcePath, detail).finally(() => this.#requests.delete(name))
    this.#requests.set(name, request)
    return request
  }

  async #findOrMake(blobHash: string, sourcePath: string, detail: ImagePreviewDetail): Promise<string> {
    const found = await this.find(blobHash, detail)
    if (found) return found
    const name = previewName(blobHash, detail)
    const targetPath = join(this.#folder, name)
    await mkdir(this.#folder, { recursive: true })
    await this.#queue.prepare({ id: name, sourcePath, targetPath, maxDimension: imagePreviewDimensions[detail] })
    this.#schedulePrune()
    return targetPath
  }

  #schedulePrune(): void {
    if (this.#isPruneDue) return
    this.#isPruneDue = true
    setTimeout(() => void this.#prune(), PRUNE_DELAY_MS).unref()
  }

  async #prune(): Promise<void> {
    const isWithinLimits = await prunePreviews(this.#folder, (name) => this.#requests.has(name)).catch(() => true)
    this.#isPruneDue = false
    if (!isWithinLimits) this.#schedulePrune()
  }
}

function previewName(blobHash: string, detail: ImagePreviewDetail): string {
  return `${blobHash.slice('sha256:'.length)}-${detail}.webp`
}

/** Loading the module here too keeps its native library in memory for as long as the thread needs it. */
async function startPreviewWorker(): Promise<Worker> {
  const worker = await import('./image-preview-worker')
  return worker.startPreviewWorker()
}

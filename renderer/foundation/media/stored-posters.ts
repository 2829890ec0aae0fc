import type { StoredAsset } from '#schema/records/stored-asset'
import type { PosterFrame } from './capture-poster'
import { JobLane } from './job-lane'

/** The longest that a request waits for a page that is never idle. */
const REQUEST_MS = 1200
const DRAWING_MS = 100
/** Between a failure and the next attempt, and twice as long after each further one: a video may be broken, or the machine only busy. */
const RETRY_MS = 5000

/** Stills of stored videos, which the main process keeps as images of their own. */
class StoredPosters {
  #assets = new Map<string, StoredAsset>()
  readonly #asked = new Set<string>()
  /** How many displays want each poster now. */
  readonly #wanted = new Map<string, number>()
  readonly #retries = new Map<string, ReturnType<typeof setTimeout>>()
  readonly #listeners = new Set<() => void>()
  readonly #making = new JobLane(1)

  find(videoBlobHash: string, frame: PosterFrame): StoredAsset | undefined {
    return this.#assets.get(posterCacheKey(videoBlobHash, frame))
  }

  /** Hears when a poster has come. */
  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  /** Asks for the poster when the page has nothing better to do, unless it is released before. */
  want(videoBlobHash: string, frame: PosterFrame): () => void {
    const key = posterCacheKey(videoBlobHash, frame)
    this.#wanted.set(key, (this.#wanted.get(key) ?? 0) + 1)
    const scheduled = requestIdleCallback(() => void this.#request(videoBlobHash, frame), { timeout: REQUEST_MS })
    return () => {
      cancelIdleCallback(scheduled)
      const left = (this.#wanted.get(key) ?? 0) - 1
      if (left > 0) return void this.#wanted.set(key, left)
      this.#wanted.delete(key)
      clearTimeout(this.#retries.get(key))
    }
  }

  /** Resolves once all that is wanted now has been made, or has failed. */
  async settle(): Promise<void> {
    // Those that show a new video ask after it has been drawn.
    await new Promise((next) => setTimeout(next, DRAWING_MS))
    await new Promise((next) => requestIdleCallback(next, { timeout: REQUEST_MS }))
    await this.#making.run(async () => {})
  }

  /** The posters belong to the account that was active when they were made. */
  clear(): void {
    this.#assets = new Map()
    this.#tell()
  }

  async #request(videoBlobHash: string, frame: PosterFrame, retryMs = RETRY_MS): Promise<void> {
    const key = posterCacheKey(videoBlobHash, frame)
    if (this.#asked.has(key) || this.#assets.has(key)) return
    this.#asked.add(key)
    const assets = this.#assets
    const make = async () => (this.#wanted.has(key) ? makePoster(videoBlobHash, frame) : undefined)
    const asset = await this.#making.run(make).catch(() => undefined)
    this.#asked.delete(key)
    if (!asset) {
      clearTimeout(this.#retries.get(key))
      const retry = () => void this.#request(videoBlobHash, frame, 2 * retryMs)
      if (this.#wanted.has(key)) this.#retries.set(key, setTimeout(retry, retryMs))
      return
    }
    assets.set(key, asset)
    this.#tell()
  }

  #tell() {
    for (const listener of this.#listeners) listener()
  }
}

export const storedPosters = new StoredPosters()

function posterCacheKey(videoBlobHash: string, frame: PosterFrame): string {
  return frame === 'first' ? `first:${videoBlobHash}` : videoBlobHash
}

async function makePoster(videoBlobHash: string, frame: PosterFrame): Promise<StoredAsset | undefined> {
  const store = window.tovan?.localStore
  if (!store) return undefined
  // A refused request would ask the user for a folder. Without this service there is none that could refuse it.
  const folder = await store.getLocalWorkspaceFolder().catch(() => null)
  if (folder && !folder.writable) return undefined
  return frame === 'first' ? store.extractVideoFrame({ videoBlobHash, frameIndex: 0 }) : store.extractVideoPosterFrame({ videoBlobHash })
}

import { captureAudioPeaks, captureVideoFrames } from './capture-clip-media'

/** Each capture holds a decoder and one of the browser's six connections, which the preview needs, too. */
const CAPTURES_AT_ONCE = 2
/** While the browser is busy, as when the timeline opens, a filmstrip can wait too long for its pictures. */
const FILMSTRIP_ATTEMPTS = 3

/**
 * The filmstrips and waveforms of a timeline, by blob. Asking starts the capture, so that only what is drawn is read. The answer
 * is undefined until it is there, and empty for good after the last failure.
 */
export class ClipPreviews {
  readonly #urlOf: (blobHash: string) => string
  readonly #onLoaded: () => void
  readonly #frames = new Map<string, readonly CanvasImageSource[] | undefined>()
  readonly #peaks = new Map<string, ArrayLike<number> | undefined>()
  #waiting: (() => Promise<void>)[] = []
  #running = 0

  constructor(urlOf: (blobHash: string) => string, onLoaded: () => void) {
    this.#urlOf = urlOf
    this.#onLoaded = onLoaded
  }

  getFrames(blobHash: string): readonly CanvasImageSource[] | undefined {
    return this.#read(this.#frames, blobHash, (url) => captureVideoFrames(url).catch(() => []), FILMSTRIP_ATTEMPTS)
  }

  getPeaks(blobHash: string): ArrayLike<number> | undefined {
    return this.#read(this.#peaks, blobHash, (url) => captureAudioPeaks(url).catch(() => []))
  }

  /** Lets go of all pictures, and starts no capture that is still waiting. */
  clear(): void {
    this.#waiting = []
    this.#frames.clear()
    this.#peaks.clear()
  }

  #read<Value extends ArrayLike<unknown>>(
    known: Map<string, Value | undefined>,
    blobHash: string,
    capture: (url: string) => Promise<Value>,
    attempts = 1,
  ): Value | undefined {
    if (known.has(blobHash)) return known.get(blobHash)
    known.set(blobHash, undefined)
    const attempt = async (left: number) => {
      const value = await capture(this.#urlOf(blobHash))
      if (!known.has(blobHash)) return
      if (value.length === 0 && left > 1) {
        this.#waiting.push(() => attempt(left - 1))
        return
      }
      known.set(blobHash, value)
      this.#onLoaded()
    }
    this.#waiting.push(() => attempt(attempts))
    if (this.#running < CAPTURES_AT_ONCE) void this.#work()
    return undefined
  }

  async #work(): Promise<void> {
    this.#running += 1
    for (let next = this.#waiting.shift(); next; next = this.#waiting.shift()) await next()
    this.#running -= 1
  }
}

import { ALL_FORMATS, CanvasSink, Input, UrlSource } from 'mediabunny'
import { clipUrl } from '../clip-url'

export type ClipSourceStatus = 'loading' | 'ready' | 'unsupported' | 'error'

/** The file is read by ranges, and a film has hundreds of these. */
const CACHED_BYTES = 4 * 1024 * 1024

/** Exact still frames of one stored video. Nothing escapes it: every failure becomes its status, for good. */
export class ClipVideoSource {
  readonly #blobHash: string
  #status: ClipSourceStatus = 'loading'
  #loading: Promise<ClipSourceStatus> | undefined
  #input: Input | undefined
  #sink: CanvasSink | undefined
  #firstTimestamp = 0

  constructor(blobHash: string) {
    this.#blobHash = blobHash
  }

  get status(): ClipSourceStatus {
    return this.#status
  }

  load(): Promise<ClipSourceStatus> {
    this.#loading ??= this.#open()
      .catch((): ClipSourceStatus => 'error')
      .then((status) => {
        if (this.#input) this.#status = status
        if (this.#status !== 'ready') this.dispose()
        return this.#status
      })
    return this.#loading
  }

  /** The picture that is on screen at a time of the source, at its own size. */
  async getFrame(sourceTimeSec: number): Promise<HTMLCanvasElement | OffscreenCanvas | undefined> {
    if (this.#status !== 'ready') return undefined
    try {
      return (await this.#sink?.getCanvas(Math.max(sourceTimeSec, this.#firstTimestamp)))?.canvas
    } catch {
      if (this.#sink) this.#status = 'error'
      return undefined
    }
  }

  dispose(): void {
    this.#input?.dispose()
    this.#input = undefined
    this.#sink = undefined
  }

  async #open(): Promise<ClipSourceStatus> {
    const source = new UrlSource(clipUrl(this.#blobHash), { maxCacheSize: CACHED_BYTES, getRetryDelay: () => null })
    this.#input = new Input({ source, formats: ALL_FORMATS })
    const track = await this.#input.getPrimaryVideoTrack()
    if (!track || !(await track.canDecode())) return 'unsupported'
    this.#firstTimestamp = await track.getFirstTimestamp()
    this.#sink = new CanvasSink(track)
    return 'ready'
  }
}

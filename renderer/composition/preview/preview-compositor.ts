import { createStore } from 'zustand'
import { type CompositionClip, getCompositionDuration, sortInDrawingOrder } from '#schema/canvas/composition/composition-clip'
import { JobLane } from '../../foundation/media/job-lane'
import { getMediaTime, getVideoAudioGain, isClipActive, isInPlaybackWindow } from './clip-timing'
import { ClipVideoSource } from './clip-video-source'
import { compositeLayersOntoCanvas, type Layer } from './composite-layers'
import { LiveMediaPool } from './live-playback'

export interface PreviewScene {
  /** Compacted. */
  clips: readonly CompositionClip[]
  time: number
  isPlaying: boolean
  volume: number
  canvas: HTMLCanvasElement | null
}

/** As in the export: times are rounded to milliseconds, and a frame this close before one counts as lying on it. */
const SLACK_SEC = 0.001
/** Once the playhead rests this long, the elements that would play from there are made ready. */
const REST_MS = 200
/** As many as the browser has connections: to ask for all of a long film at once holds up the page that opens. */
const OPENED_AT_ONCE = 6

/**
 * Shows a film as its export will look: exact decoded frames while it stands, the pictures of playing elements while it runs.
 * Until its mode is "compositor" it only plays the sounds, and it is "degraded" for good where there is no canvas to draw on.
 */
export class PreviewCompositor {
  readonly mode = createStore<'loading' | 'compositor' | 'degraded'>(() => 'loading')
  /** The clips that stay black, by their files. All others are shown as ever. */
  readonly unshown = createStore<ReadonlyMap<string, 'unsupported' | 'error'>>(() => new Map())
  /** Until then the canvas is black, whatever the film shows. */
  readonly hasDrawn = createStore<boolean>(() => false)
  /** Files that only a playing element can decode. */
  readonly #playable = new Set<string>()
  readonly #sources = new Map<string, ClipVideoSource>()
  readonly #opening = new JobLane(OPENED_AT_ONCE)
  readonly #live = new LiveMediaPool()
  #scene: PreviewScene | undefined
  #isDecoding = false
  #frame = 0
  #resting: ReturnType<typeof setTimeout> | undefined

  show(scene: PreviewScene): void {
    const before = this.#scene
    this.#scene = scene
    if (scene.clips !== before?.clips) void this.#checkSources(scene.clips)
    cancelAnimationFrame(this.#frame)
    clearTimeout(this.#resting)
    if (scene.isPlaying || before?.isPlaying) this.#followClock(scene)
    // Seeking them along with every move of the hand would decode everything twice.
    else this.#resting = setTimeout(() => this.#followClock(scene), REST_MS)
    if (this.mode.getState() !== 'compositor') return
    if (scene.isPlaying) this.#paintLive(scene)
    else void this.#paintStill()
  }

  /** It can be shown again afterwards. */
  close(): void {
    this.#scene = undefined
    cancelAnimationFrame(this.#frame)
    clearTimeout(this.#resting)
    this.#live.releaseAll()
    for (const source of this.#sources.values()) source.dispose()
    this.#sources.clear()
  }

  async #checkSources(clips: readonly CompositionClip[]): Promise<void> {
    if (this.mode.getState() === 'degraded') return
    const wanted = new Set(sortInDrawingOrder(clips).map(({ blobHash }) => blobHash))
    for (const [blobHash, source] of this.#sources) {
      if (wanted.has(blobHash)) continue
      source.dispose()
      this.#sources.delete(blobHash)
    }
    for (const blobHash of wanted) if (!this.#sources.has(blobHash)) this.#sources.set(blobHash, new ClipVideoSource(blobHash))
    const open = (source: ClipVideoSource, blobHash: string) =>
      this.#opening.run(async () => (this.#sources.get(blobHash) === source ? source.load() : source.status))
    await Promise.all([...this.#sources].map(([blobHash, source]) => open(source, blobHash)))
    if (this.#scene?.clips !== clips) return
    this.#noteUnshown()
    this.#enter('compositor')
  }

  #noteUnshown(): void {
    const unshown = new Map(
      [...this.#sources].flatMap(([blobHash, { status }]) =>
        (status === 'unsupported' || status === 'error') && !this.#playable.has(blobHash) ? [[blobHash, status] as const] : [],
      ),
    )
    const known = this.unshown.getState()
    if (unshown.size !== known.size || [...unshown.keys()].some((blobHash) => !known.has(blobHash))) this.unshown.setState(unshown, true)
  }

  #enter(mode: 'compositor' | 'degraded'): void {
    if (this.mode.getState() !== 'degraded') this.mode.setState(mode, true)
  }

  #followClock({ clips, time, isPlaying, volume }: PreviewScene): void {
    const showsVideos = this.mode.getState() === 'compositor'
    const near = clips.filter((clip) => isInPlaybackWindow(clip, time) && (clip.mediaKind === 'audio' ? isPlaying : showsVideos))
    this.#live.follow(near, { time, isPlaying, volumeOf: (clip) => volume * getVideoAudioGain(clip, clips, time) })
    if (isPlaying) return
    for (const clip of near) {
      const isDecoded = this.#sources.get(clip.blobHash)?.status === 'ready'
      const media = this.#live.get(clip)
      if (media && !isDecoded) media.onseeked = media.onloadeddata = () => void this.#paintStill()
    }
  }

  #paintLive(scene: PreviewScene): void {
    const active = listActiveVideos(scene.clips, scene.time)
    const layers = active.flatMap((clip) => this.#readElement(clip))
    // While the lowest one is on its way, the last picture is better than a black flash.
    const [lowest] = active
    const isBlack = lowest && (this.#live.get(lowest)?.error || this.unshown.getState().has(lowest.blobHash))
    if (layers[0]?.clip === lowest || isBlack) this.#draw(scene, layers, scene.time)
    this.#frame = requestAnimationFrame(() => this.#paintLive(scene))
  }

  /** One decoding at a time, and then the latest wish: a hand that scrubs is faster than any decoder. */
  async #paintStill(): Promise<void> {
    const scene = this.#scene
    if (!scene || scene.isPlaying) return
    // At the very end the last frame stays.
    const time = Math.min(scene.time + SLACK_SEC, getCompositionDuration(scene.clips) - SLACK_SEC)
    const active = listActiveVideos(scene.clips, time)
    // Where no clip lies, the picture that is still being decoded must not keep the one before it on the screen.
    if (active.length === 0) return this.#draw(scene, [], time)
    if (this.#isDecoding) return
    this.#isDecoding = true
    const layers = (await Promise.all(active.map((clip) => this.#decode(clip, time)))).flat()
    this.#isDecoding = false
    if (!this.#scene || this.#scene.isPlaying) return
    if (this.#scene.clips === scene.clips) this.#draw(scene, layers, time)
    this.#noteUnshown()
    if (this.#scene !== scene) await this.#paintStill()
  }

  async #decode(clip: CompositionClip, time: number): Promise<Layer[]> {
    const source = this.#sources.get(clip.blobHash)
    await source?.load()
    const frame = await source?.getFrame(getMediaTime(clip, time))
    if (frame) return [{ clip, source: frame, width: frame.width, height: frame.height }]
    return source?.status === 'ready' ? [] : this.#readElement(clip)
  }

  /** What the clip's element shows. Nothing while that is on its way. */
  #readElement(clip: CompositionClip): Layer[] {
    const video = this.#live.get(clip)
    const hasPicture =
      video instanceof HTMLVideoElement && !video.seeking && video.readyState >= video.HAVE_CURRENT_DATA && video.videoWidth > 0
    if (!hasPicture) return []
    if (this.unshown.getState().has(clip.blobHash)) {
      this.#playable.add(clip.blobHash)
      this.#noteUnshown()
    }
    return [{ clip, source: video, width: video.videoWidth, height: video.videoHeight }]
  }

  #draw({ canvas }: PreviewScene, layers: readonly Layer[], time: number): void {
    const context = canvas?.getContext('2d')
    if (context) {
      compositeLayersOntoCanvas(context, layers, time)
      this.hasDrawn.setState(true, true)
    } else if (canvas) this.#enter('degraded')
  }
}

const listActiveVideos = (clips: readonly CompositionClip[], time: number) =>
  sortInDrawingOrder(clips.filter((clip) => isClipActive(clip, time)))

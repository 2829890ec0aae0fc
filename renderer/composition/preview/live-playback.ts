import type { CompositionClip } from '#schema/canvas/composition/composition-clip'
import { clamp } from '#schema/record-reading'
import { releaseMediaElement } from '#timeline/capture-clip-media'
import { clipUrl } from '../clip-url'
import { getMediaTime, isClipActive } from './clip-timing'

/** Less than this is let be, so that ordinary playing needs no seeks. */
const PLAYBACK_DRIFT_TOLERANCE_SEC = 0.4
/** More than this is seen on lips. It is caught up by playing a little faster or slower, which isn't heard. */
const VISIBLE_DRIFT_SEC = 0.03
const MAX_RATE_CHANGE = 0.1
/** An element that waits for its turn stands where it will begin. */
const WAITING_TOLERANCE_SEC = 0.02

export interface PlaybackState {
  time: number
  isPlaying: boolean
  volumeOf: (clip: CompositionClip) => number
}

/** Keeps a clip's element in step with the clock. A start that the browser refuses is asked for again the next time. */
export function synchronizeLivePlayback(
  media: HTMLMediaElement,
  clip: CompositionClip,
  { time, isPlaying, volumeOf }: PlaybackState,
): void {
  const isActive = isClipActive(clip, time)
  const plays = isPlaying && isActive
  media.muted = clip.muted ?? false
  media.volume = clamp(volumeOf(clip) * (clip.volume ?? 1), 0, 1)
  if (!plays) media.pause()
  if (media.seeking) return
  // A source that is shorter than its clip stays at its end, where playing would start it again.
  const target = Math.min(getMediaTime(clip, time), media.duration || Number.POSITIVE_INFINITY)
  const delay = target - media.currentTime
  const isOff = Math.abs(delay) > (plays ? PLAYBACK_DRIFT_TOLERANCE_SEC : WAITING_TOLERANCE_SEC)
  if (isOff) media.currentTime = target
  media.playbackRate = isOff || Math.abs(delay) < VISIBLE_DRIFT_SEC ? 1 : 1 + clamp(delay, -MAX_RATE_CHANGE, MAX_RATE_CHANGE)
  if (plays && media.paused && (isOff || !media.ended)) media.play().catch(() => {})
}

/** The elements of the clips near the playhead. They are in no page: they are drawn from, and carry the sound. */
export class LiveMediaPool {
  readonly #elements = new Map<string, HTMLMediaElement>()

  get(clip: CompositionClip): HTMLMediaElement | undefined {
    return this.#elements.get(keyOf(clip))
  }

  /** Every element of another clip is released. */
  follow(clips: readonly CompositionClip[], playback: PlaybackState): void {
    this.#keepOnly(new Set(clips.map(keyOf)))
    for (const clip of clips) synchronizeLivePlayback(this.get(clip) ?? this.#open(clip), clip, playback)
  }

  releaseAll(): void {
    this.#keepOnly(new Set())
  }

  #keepOnly(keys: ReadonlySet<string>): void {
    for (const [key, media] of this.#elements) {
      if (keys.has(key)) continue
      releaseMediaElement(media)
      this.#elements.delete(key)
    }
  }

  #open(clip: CompositionClip): HTMLMediaElement {
    const media = Object.assign(document.createElement(clip.mediaKind === 'audio' ? 'audio' : 'video'), {
      preload: 'auto',
      src: clipUrl(clip.blobHash),
    })
    this.#elements.set(keyOf(clip), media)
    return media
  }
}

const keyOf = ({ id, blobHash }: CompositionClip) => `${id} ${blobHash}`

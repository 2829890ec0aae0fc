import {
  type CompositionClip,
  getClipEnd,
  getClipStart,
  getCrossfadeDuration,
  isMainTrackClip,
} from '#schema/canvas/composition/composition-clip'
import { clamp } from '#schema/record-reading'

/** How far ahead of the playhead media is opened. */
const PLAYBACK_WINDOW_SEC = 2

export const isClipActive = (clip: CompositionClip, time: number): boolean => getClipStart(clip) <= time && time < getClipEnd(clip)

export const isInPlaybackWindow = (clip: CompositionClip, time: number): boolean =>
  getClipEnd(clip) > time && getClipStart(clip) < time + PLAYBACK_WINDOW_SEC

/** Where the clip's source stands at a time of the film; at its start while it waits. */
export const getMediaTime = (clip: CompositionClip, time: number): number => (clip.trimStart ?? 0) + Math.max(0, time - getClipStart(clip))

export function getTransitionOpacity(clip: CompositionClip, time: number): number {
  const crossfade = getCrossfadeDuration(clip)
  return crossfade > 0 ? clamp((time - getClipStart(clip)) / crossfade, 0, 1) : 1
}

/** Its sound rises with its picture, and falls while the next clip fades in. The clips are compacted. */
export function getVideoAudioGain(clip: CompositionClip, clips: readonly CompositionClip[], time: number): number {
  const next = isMainTrackClip(clip) ? clips.slice(clips.indexOf(clip) + 1).find(isMainTrackClip) : undefined
  return getTransitionOpacity(clip, time) * (next && getCrossfadeDuration(next) > 0 ? 1 - getTransitionOpacity(next, time) : 1)
}

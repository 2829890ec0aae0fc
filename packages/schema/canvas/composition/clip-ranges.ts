import {
  COMPOSITION_AUDIO_TRACKS,
  type CompositionClip,
  type CompositionTransition,
  DEFAULT_CROSSFADE_SECONDS,
  getClipTrack,
  getCompositionClipMediaKind,
  MAX_OVERLAY_TRACK,
  MAX_TRANSITION_DURATION_SECONDS,
  MIN_CLIP_DURATION_SECONDS,
  roundSeconds,
} from './composition-clip'

export const MIN_OVERLAY_SCALE = 0.05
export const MAX_CLIP_VOLUME = 2
/** Times are rounded to milliseconds, and 6 − 5.9 is less than 0.1. */
const TOLERANCE = 0.001

/** The clip after an edit, with every field in its range. */
export function normalizeCompositionClipUpdate(clip: CompositionClip, patch: Partial<CompositionClip>): CompositionClip {
  const next = { ...clip, ...patch }
  const source = getSourceDuration(next) ?? MIN_CLIP_DURATION_SECONDS
  const shortest = Math.min(MIN_CLIP_DURATION_SECONDS, source)
  const wantedStart = finiteNonNegative(next.trimStart) ?? finiteNonNegative(clip.trimStart) ?? 0
  const wantedEnd = finitePositive(next.trimEnd) ?? finitePositive(clip.trimEnd) ?? source
  const trimStart = holdWithin(wantedStart, 0, (patch.trimStart === undefined ? source : Math.min(wantedEnd, source)) - shortest)
  const trimEnd = holdWithin(wantedEnd, Math.min(source, trimStart + shortest), source)

  const mediaKind = getCompositionClipMediaKind(next)
  const audioRole = next.audioRole ?? 'voice'
  const track = mediaKind === 'audio' ? COMPOSITION_AUDIO_TRACKS[audioRole] : Math.min(getClipTrack(next), MAX_OVERLAY_TRACK)
  const scale = holdWithin(finitePositive(next.scale) ?? 1, MIN_OVERLAY_SCALE, 1)
  const place = (value: unknown) => roundSeconds(holdWithin(finiteNonNegative(value) ?? 0, 0, 1 - scale))
  return {
    ...next,
    mediaKind,
    ...(mediaKind === 'audio' && { audioRole }),
    track,
    trimStart: roundSeconds(trimStart),
    trimEnd: roundSeconds(trimEnd),
    startOffset: roundSeconds(finiteNonNegative(next.startOffset) ?? 0),
    volume: Math.min(finiteNonNegative(next.volume) ?? 1, MAX_CLIP_VOLUME),
    muted: next.muted ?? false,
    transitionIn: normalizeTransition(track === 0 ? next.transitionIn : undefined, trimEnd - trimStart),
    ...(track > 0 && { scale, x: place(next.x), y: place(next.y) }),
  }
}

export const getCrossfadeLimit = (clipSeconds: number): number => Math.min(MAX_TRANSITION_DURATION_SECONDS, Math.max(0, clipSeconds / 2))

export function normalizeTransition(wanted: CompositionClip['transitionIn'], clipSeconds: number): CompositionTransition {
  const limit = roundSeconds(getCrossfadeLimit(clipSeconds))
  if (wanted?.type !== 'crossfade' || limit < MIN_CLIP_DURATION_SECONDS) return { type: 'cut', durationSeconds: 0 }
  const seconds = finitePositive(wanted.durationSeconds) ?? DEFAULT_CROSSFADE_SECONDS
  return { type: 'crossfade', durationSeconds: roundSeconds(holdWithin(seconds, MIN_CLIP_DURATION_SECONDS, limit)) }
}

/** Whether the composer can take the clip as it stands. Outside agents write clips that no edit has brought into range. */
export function isCompositionClipExportable(clip: CompositionClip): boolean {
  const { blobHash, track, transitionIn, volume = 1, scale = 1, x = 0, y = 0 } = clip
  const [source, start, end] = [getSourceDuration(clip), finiteNonNegative(clip.trimStart), finitePositive(clip.trimEnd)]
  if (!blobHash || source === undefined || start === undefined || end === undefined) return false
  if (end - start < MIN_CLIP_DURATION_SECONDS - TOLERANCE || end > source + TOLERANCE) return false
  if (finiteNonNegative(clip.startOffset) === undefined || !isCount(track) || !isWithin(volume, 0, MAX_CLIP_VOLUME)) return false
  if (transitionIn?.type === 'crossfade') {
    const seconds = finitePositive(transitionIn.durationSeconds)
    if (clip.mediaKind === 'audio' || track !== 0 || !isWithin(seconds, 0, getCrossfadeLimit(end - start) + TOLERANCE)) return false
  }
  if (clip.mediaKind === 'audio') return Object.values(COMPOSITION_AUDIO_TRACKS).includes(track)
  return track === 0 || (isWithin(scale, MIN_OVERLAY_SCALE, 1) && [x, y].every((place) => isWithin(place, 0, 1 - scale + TOLERANCE)))
}

export const getSourceDuration = ({ durationSeconds, trimEnd }: CompositionClip): number | undefined =>
  finitePositive(durationSeconds) ?? finitePositive(trimEnd)

/** The lower bound wins when the two cross. */
export const holdWithin = (value: number, lowest: number, highest: number): number => Math.max(lowest, Math.min(value, highest))

export const isCount = (value: unknown): value is number => Number.isInteger(value) && isWithin(value, 0, Number.MAX_VALUE)

export const finitePositive = (value: unknown): number | undefined =>
  isWithin(value, Number.MIN_VALUE, Number.MAX_VALUE) ? value : undefined

const finiteNonNegative = (value: unknown): number | undefined => (isWithin(value, 0, Number.MAX_VALUE) ? value : undefined)

const isWithin = (value: unknown, lowest: number, highest: number): value is number =>
  typeof value === 'number' && value >= lowest && value <= highest

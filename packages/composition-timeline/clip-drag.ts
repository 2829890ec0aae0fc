import {
  COMPOSITION_AUDIO_TRACKS,
  type CompositionClip,
  getClipDuration,
  getClipEnd,
  getClipStart,
  getClipTrack,
  MAX_OVERLAY_TRACK,
} from '#schema/canvas/composition/composition-clip'
import { closeGaps, moveClip, replaceClip, trimClip } from './timeline-edits'
import { type ClipBox, type ClipGrip, getClipBox, getRowAt, getRowTop, type TimelineLayout, TRACK_GAP } from './timeline-geometry'

/** A clip that is being moved or trimmed, and how far the pointer has come. */
export interface ClipDrag {
  clipId: string
  grip: ClipGrip
  from: { x: number; y: number }
  to: { x: number; y: number }
}

export interface DragOutcome {
  /** What letting go would leave. */
  clips: readonly CompositionClip[]
  /** What is drawn meanwhile: a trimmed edge stays with the pointer, and the main track closes up afterwards. */
  shown: readonly CompositionClip[]
  /** A moved clip, at the pointer. */
  carried?: { clip: CompositionClip; box: ClipBox }
  /** Where the row of a new track would come. */
  newRowY?: number
}

/** Of the clips as they are now, so that a shot that arrives during the drag stays. With `snaps`, every track closes its gaps. */
export function resolveClipDrag(clips: readonly CompositionClip[], drag: ClipDrag, layout: TimelineLayout, snaps: boolean): DragOutcome {
  const { grip, from, to } = drag
  const clip = clips.find(({ id }) => id === drag.clipId)
  const box = clip && getClipBox(clip, layout)
  if (!clip || !box) return { clips, shown: clips }
  const seconds = (to.x - from.x) / layout.pixelsPerSecond
  const settle = (edited: CompositionClip[], track: number) => (snaps ? closeGaps(edited, [getClipTrack(clip), track]) : edited)

  if (grip !== 'body') {
    const trimmed = trimClip(clip, grip, seconds)
    return {
      clips: settle(replaceClip(clips, clip, trimmed), getClipTrack(clip)),
      shown: clips.map((other) => (other === clip ? trimmed : other)),
    }
  }
  const start = getClipStart(clip) + seconds
  const wanted = findDropTrack(clip, getRowAt(to.y), layout.tracks)
  const track = snaps ? wanted : findFreeTrack(clips, clip, wanted, Math.max(0, start))
  const moved = settle(moveClip(clips, clip, track, start), track)
  const carried = { clip, box: { ...box, x: box.x + to.x - from.x, y: box.y + to.y - from.y } }
  const newRowY = layout.tracks.includes(track)
    ? undefined
    : getRowTop(layout.tracks.filter((other) => other < track).length) - TRACK_GAP / 2
  return { clips: moved, shown: moved, carried, newRowY }
}

/** A video below the video rows gets a new overlay track. A sound only changes between the rows of sounds. */
function findDropTrack(clip: CompositionClip, row: number, tracks: readonly number[]): number {
  const track = tracks[row]
  const isAudioRow = Object.values(COMPOSITION_AUDIO_TRACKS).some((audioTrack) => audioTrack === track)
  if (track !== undefined && isAudioRow === (clip.mediaKind === 'audio')) return track
  if (clip.mediaKind === 'audio') return getClipTrack(clip)
  return Math.min(MAX_OVERLAY_TRACK, Math.max(...tracks.filter((other) => other <= MAX_OVERLAY_TRACK)) + 1)
}

/** An overlay that would hide another one of its track goes to the next track with room. */
function findFreeTrack(clips: readonly CompositionClip[], clip: CompositionClip, wanted: number, start: number): number {
  const overlapping = clips.filter(
    (other) => other !== clip && getClipStart(other) < start + getClipDuration(clip) && getClipEnd(other) > start,
  )
  const taken = new Set(overlapping.map(getClipTrack))
  let track = wanted
  while (track > 0 && track < MAX_OVERLAY_TRACK && taken.has(track)) track += 1
  return track
}

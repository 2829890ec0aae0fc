import { type CompositionClip, getClipDuration, getClipStart, getClipTrack } from '#schema/canvas/composition/composition-clip'
import { clamp } from '#schema/record-reading'

// Pixels are those of the whole timeline, ruler and label column included, however it is scrolled.

export const LABEL_COLUMN_WIDTH = 64
/** Where time 0 lies. */
export const CANVAS_LEFT_OFFSET = 76
export const TIMELINE_RULER_HEIGHT = 32
export const TRACK_HEIGHT = 72
export const TRACK_GAP = 8
/** Room behind the last clip. */
const TAIL_SECONDS = 2
const HANDLE_REACH = 8

/** In pixels a second, from the widest view to the closest. */
export const TIMELINE_ZOOM_LEVELS = [0.5, 1, 2, 4, 7, 12, 20, 32, 48, 72, 110, 170, 260, 400, 640] as const
export const DEFAULT_ZOOM_INDEX = 8

export interface TimelineLayout {
  pixelsPerSecond: number
  /** The track of each row, from the top. */
  tracks: readonly number[]
}

export interface ClipBox {
  x: number
  y: number
  width: number
  height: number
}

export type ClipGrip = 'start' | 'end' | 'body'

/** The main track is there also while it is empty. */
export const listTracks = (clips: readonly CompositionClip[]): number[] =>
  [...new Set([0, ...clips.map(getClipTrack)])].toSorted((first, second) => first - second)

export const getRowTop = (row: number): number => TIMELINE_RULER_HEIGHT + TRACK_GAP + row * (TRACK_HEIGHT + TRACK_GAP)

/** Beyond the last row for what lies below them all. */
export const getRowAt = (y: number): number => Math.max(0, Math.floor((y - getRowTop(0) + TRACK_GAP / 2) / (TRACK_HEIGHT + TRACK_GAP)))

export const timeToX = (seconds: number, pixelsPerSecond: number): number => CANVAS_LEFT_OFFSET + seconds * pixelsPerSecond

export const xToTime = (x: number, pixelsPerSecond: number): number => (x - CANVAS_LEFT_OFFSET) / pixelsPerSecond

export const getContentWidth = (durationSeconds: number, pixelsPerSecond: number): number =>
  timeToX(durationSeconds + TAIL_SECONDS, pixelsPerSecond)

/** Nothing for a clip whose track has no row. */
export function getClipBox(clip: CompositionClip, { pixelsPerSecond, tracks }: TimelineLayout): ClipBox | undefined {
  const row = tracks.indexOf(getClipTrack(clip))
  if (row < 0) return undefined
  return {
    x: timeToX(getClipStart(clip), pixelsPerSecond),
    y: getRowTop(row),
    width: getClipDuration(clip) * pixelsPerSecond,
    height: TRACK_HEIGHT,
  }
}

/** What a press takes hold of. The handles of the selected clip reach over its neighbours. */
export function findClipAt(
  clips: readonly CompositionClip[],
  layout: TimelineLayout,
  point: { x: number; y: number },
  selectedId: string | null,
) {
  const fromTop = clips.toReversed().toSorted((first, second) => Number(second.id === selectedId) - Number(first.id === selectedId))
  for (const clip of fromTop) {
    const box = getClipBox(clip, layout)
    if (!box || point.y < box.y || point.y > box.y + box.height) continue
    const [fromStart, fromEnd] = [point.x - box.x, box.x + box.width - point.x]
    const nearest = Math.min(fromStart, fromEnd)
    if (nearest < (clip.id === selectedId ? -HANDLE_REACH : 0)) continue
    const edge = fromStart < fromEnd ? 'start' : 'end'
    const grip: ClipGrip = nearest <= Math.min(HANDLE_REACH, box.width / 4) ? edge : 'body'
    return { clip, grip }
  }
  return undefined
}

/** The closest level at which the whole film is in view. */
export function findFittingZoomIndex(durationSeconds: number, viewportWidth: number): number {
  const available = Math.max(120, viewportWidth - 2 * CANVAS_LEFT_OFFSET)
  return Math.max(
    0,
    TIMELINE_ZOOM_LEVELS.findLastIndex((pixelsPerSecond) => Math.max(1, durationSeconds) * pixelsPerSecond <= available),
  )
}

interface FollowScroll {
  currentScrollLeft: number
  viewportWidth: number
  contentWidth: number
  playheadContentX: number
}

const [LEFT_SAFE_INSET, RIGHT_SAFE_INSET] = [88, 96]

/** Scrolls no more than keeps the playhead in view. */
export function getTimelineFollowScrollLeft({ currentScrollLeft, viewportWidth, contentWidth, playheadContentX }: FollowScroll): number {
  const wanted = clamp(currentScrollLeft, playheadContentX - viewportWidth + RIGHT_SAFE_INSET, playheadContentX - LEFT_SAFE_INSET)
  return clamp(wanted, 0, Math.max(0, contentWidth - viewportWidth))
}

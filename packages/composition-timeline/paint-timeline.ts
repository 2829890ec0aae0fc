/*
 * Paints the visible part of the timeline in layers: lanes, clips, the line of a new row, the
 * carried clip and lastly the ruler. It works in timeline coordinates, with the scroll position
 * and the pixel ratio put into the canvas transform. The brush built here passes theme, previews
 * and visible range on to paintClip and paintRuler.
 */
import type { DragOutcome } from './clip-drag'
import { type ClipBrush, paintClip } from './paint-clip'
import { formatPreciseDuration } from './timecode'
import {
  getClipBox,
  getRowTop,
  LABEL_COLUMN_WIDTH,
  TIMELINE_RULER_HEIGHT,
  type TimelineLayout,
  TRACK_HEIGHT,
  timeToX,
  xToTime,
} from './timeline-geometry'

export interface TimelineView {
  scrollLeft: number
  scrollTop: number
  width: number
  height: number
}

export interface TimelinePicture extends Omit<DragOutcome, 'clips'>, Pick<ClipBrush, 'theme' | 'previews' | 'untitled'> {
  layout: TimelineLayout
  view: TimelineView
  selectedId: string | null
}

/**
 * Has to stay in ascending order, because the ruler takes the first interval that is wide enough.
 */
const TICK_SECONDS = [0.1, 0.2, 0.5, 1, 2, 5, 10, 20, 30, 60, 120, 300, 600]
/** Room for a tick's label. */
const TICK_PIXELS = 72

/** Draws the part of the timeline that is in view. The labels of the tracks and the playhead lie over it. */
export function paintTimeline(canvas: HTMLCanvasElement, picture: TimelinePicture): void {
  const { shown, carried, newRowY, layout, view, selectedId, theme, previews, untitled } = picture
  const context = canvas.getContext('2d')
  if (!context) return
  const [width, height] = [Math.round(view.width * devicePixelRatio), Math.round(view.height * devicePixelRatio)]
  // Setting the size of a canvas reallocates it, so that is done only after a change.
  if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height })
  // Clears the picture and the former transform, on which the scale and translation below would
  // otherwise build up.
  context.reset()
  context.scale(devicePixelRatio, devicePixelRatio)
  context.translate(-view.scrollLeft, -view.scrollTop)
  context.font = theme.font
  context.textBaseline = 'middle'
  // Starts to the right of the label column, which covers whatever lies beneath it.
  const brush = { context, theme, previews, untitled, left: view.scrollLeft + LABEL_COLUMN_WIDTH, right: view.scrollLeft + view.width }

  context.fillStyle = theme.lane
  for (const row of layout.tracks.keys()) context.fillRect(view.scrollLeft, getRowTop(row), view.width, TRACK_HEIGHT)
  // The selected clip comes last, so that neighbours do not cover its border and handles.
  for (const clip of shown.toSorted((first, second) => Number(first.id === selectedId) - Number(second.id === selectedId))) {
    const box = getClipBox(clip, layout)
    if (!box || box.x > brush.right || box.x + box.width < brush.left) continue
    // Where the carried clip would land.
    context.globalAlpha = clip.id === carried?.clip.id ? 0.3 : 1
    paintClip(brush, clip, box, clip.id === selectedId && !carried)
  }
  context.globalAlpha = 0.85
  context.fillStyle = theme.accent
  if (newRowY !== undefined) context.fillRect(view.scrollLeft, newRowY - 1, view.width, 2)
  if (carried) paintClip(brush, carried.clip, carried.box, true)
  context.globalAlpha = 1
  // Takes back the vertical scrolling, so the ruler stays at the top and covers clips scrolled
  // beneath it.
  context.translate(0, view.scrollTop)
  paintRuler(brush, layout.pixelsPerSecond, view)
}

function paintRuler({ context, theme, right }: ClipBrush, pixelsPerSecond: number, { scrollLeft, width }: TimelineView): void {
  context.fillStyle = theme.ruler
  context.fillRect(scrollLeft, 0, width, TIMELINE_RULER_HEIGHT)
  // At 50 pixels per second, 1 second is too narrow for 72 pixels, so ticks come every 2 seconds,
  // 100 pixels apart.
  const interval = TICK_SECONDS.find((seconds) => seconds * pixelsPerSecond >= TICK_PIXELS) ?? Math.max(...TICK_SECONDS)
  for (
    let tick = Math.max(0, Math.floor(xToTime(scrollLeft, pixelsPerSecond) / interval));
    timeToX(tick * interval, pixelsPerSecond) < right;
    tick += 1
  ) {
    const x = Math.round(timeToX(tick * interval, pixelsPerSecond))
    context.fillStyle = theme.border
    context.fillRect(x, TIMELINE_RULER_HEIGHT - 12, 1, 12)
    context.fillRect(Math.round(x + (interval * pixelsPerSecond) / 2), TIMELINE_RULER_HEIGHT - 6, 1, 6)
    context.fillStyle = theme.rulerText
    context.fillText(formatPreciseDuration(tick * interval), x + 4, 13)
  }
}

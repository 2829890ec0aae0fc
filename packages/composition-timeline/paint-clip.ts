/*
 * Draws one clip of the timeline onto a canvas: body, filmstrip or waveform, title, border and, if
 * selected, trim handles. paintClip confines the media to the inside of the border and hands it to
 * paintVideo or paintWaveform. Both walk over the visible steps and use indexAt to turn a place on
 * the canvas into a frame or peak. Asking the previews for media starts its capture, so what is
 * skipped here is not loaded either.
 */
import { getSourceDuration } from '#schema/canvas/composition/clip-ranges'
import { type CompositionClip, getClipDuration } from '#schema/canvas/composition/composition-clip'
import type { ClipPreviews } from './clip-previews'
import type { ClipBox } from './timeline-geometry'
import type { TimelineTheme } from './timeline-theme'

export interface ClipBrush {
  context: CanvasRenderingContext2D
  theme: TimelineTheme
  previews: Pick<ClipPreviews, 'getFrames' | 'getPeaks'>
  /** For clips without a label. */
  untitled: string
  /** What is in view. A long clip may be a million pixels wide. */
  left: number
  right: number
}

const RADIUS = 4
const BORDER = 2
const TITLE_HEIGHT = 18
const BAR_PITCH = 3
/** Narrower clips show nothing of their media, so a film that is seen whole reads none. */
const DETAIL_WIDTH = 12

export function paintClip(brush: ClipBrush, clip: CompositionClip, box: ClipBox, isSelected: boolean): void {
  const { context, theme } = brush
  const { x, y, width, height } = box
  const isAudio = clip.mediaKind === 'audio'
  context.fillStyle = isAudio ? theme.audioBody : theme.videoBody
  context.beginPath()
  context.roundRect(x, y, width, height, RADIUS)
  context.fill()
  // The previews are asked inside this branch alone, so a clip 12 pixels wide or less starts no
  // capture.
  if (width > DETAIL_WIDTH) {
    const inner = { x: x + BORDER, y: y + BORDER, width: width - 2 * BORDER, height: height - 2 * BORDER }
    context.save()
    context.beginPath()
    context.rect(inner.x, inner.y, inner.width, inner.height)
    // Tiles and bars may reach past the clip's end; the clipping cuts them off until restore.
    context.clip()
    // With a height of 60 the waveform gets 33 pixels from y + 23, which leaves 3 below the title
    // bar and 4 at the bottom.
    if (isAudio) paintWaveform(brush, clip, { ...inner, y: y + 23, height: height - 27 })
    else paintVideo(brush, clip, inner)
    context.fillStyle = theme.titleBar
    context.fillRect(inner.x, inner.y, inner.width, TITLE_HEIGHT)
    context.fillStyle = theme.accent
    // The title of a clip that begins left of the view moves along with the view's edge and stays
    // readable.
    context.fillText(clip.label || brush.untitled, Math.max(x, brush.left) + 8, y + 11)
    context.restore()
  }
  context.strokeStyle = isSelected ? theme.accent : theme.border
  context.lineWidth = BORDER
  context.beginPath()
  context.roundRect(x + BORDER / 2, y + BORDER / 2, Math.max(0, width - BORDER), height - BORDER, RADIUS)
  context.stroke()
  if (isSelected) for (const side of ['left', 'right'] as const) drawVerticalTrimHandle(brush, box, side)
}

function paintVideo(brush: ClipBrush, clip: CompositionClip, area: ClipBox): void {
  const { context, theme, previews } = brush
  const frames = previews.getFrames(clip.blobHash) ?? []
  // Keeps 16:9, so an area 54 high gets tiles 96 wide.
  const tileWidth = Math.max(24, (area.height * 16) / 9)
  for (const x of listVisibleSteps(brush, area, tileWidth)) {
    // Without frames the index is -1 and finds nothing, so the body colour stays visible until
    // they arrive.
    const frame = frames[indexAt(clip, area, x + tileWidth / 2, frames.length)]
    if (frame) context.drawImage(frame, x, area.y, tileWidth + 1, area.height)
  }
  const stripHeight = Math.min(22, Math.max(16, (area.height + 2 * BORDER) * 0.28))
  const top = area.y + area.height - stripHeight
  // Multiplied and put back rather than set outright, since the caller may already be painting a
  // clip half transparent.
  const { globalAlpha } = context
  context.globalAlpha = globalAlpha * 0.62
  context.fillStyle = theme.audioBody
  context.fillRect(area.x, top, area.width, stripHeight)
  context.globalAlpha = globalAlpha * 0.72
  paintWaveform(brush, clip, { ...area, y: top + 3, height: stripHeight - 7 })
  context.globalAlpha = globalAlpha
}

/** A flat line for a clip that is not heard. */
function paintWaveform(brush: ClipBrush, clip: CompositionClip, area: ClipBox): void {
  const { context, theme, previews } = brush
  const peaks = clip.muted ? undefined : previews.getPeaks(clip.blobHash)
  const middle = area.y + area.height / 2
  context.fillStyle = theme.peaks
  if (!peaks?.length) return context.fillRect(area.x + 2, middle, area.width - 4, 1)
  for (const x of listVisibleSteps(brush, area, BAR_PITCH)) {
    // Silence still shows as 8 percent of the height and at least one pixel, and a peak above 1 is
    // cut to the full height.
    const height = Math.max(1, Math.min(1, Math.max(0.08, peaks[indexAt(clip, area, x, peaks.length)] ?? 0)) * area.height)
    context.fillRect(x + 1, middle - height / 2, BAR_PITCH - 1, height)
  }
}

/** Which of the samples that cover the whole source belongs to this place of the trimmed clip. */
function indexAt(clip: CompositionClip, area: ClipBox, x: number, count: number): number {
  // With trimStart 2, a duration of 4 and a source of 10 seconds, the clip's middle is second 4,
  // which among 12 frames is index 4.
  const seconds = (clip.trimStart ?? 0) + Math.min(1, (x - area.x) / area.width) * getClipDuration(clip)
  return Math.min(count - 1, Math.floor((seconds / (getSourceDuration(clip) ?? 1)) * count))
}

function* listVisibleSteps({ left, right }: ClipBrush, { x, width }: ClipBox, pitch: number): Generator<number> {
  // Steps are counted from the clip's own start, so the tiles do not shift while scrolling. With x
  // 100, left 250 and pitch 96 the first is at 196, partly in view.
  for (let place = x + Math.max(0, Math.floor((left - x) / pitch)) * pitch; place < Math.min(x + width, right); place += pitch) yield place
}

function drawVerticalTrimHandle({ context, theme }: ClipBrush, { x, y, width, height }: ClipBox, side: 'left' | 'right'): void {
  // The handles lie just outside the box, 4 pixels wide on either side.
  const left = side === 'left' ? x - 4 : x + width
  context.fillStyle = theme.peaks
  context.beginPath()
  context.roundRect(left, y, 4, height, side === 'left' ? [4, 0, 0, 4] : [0, 4, 4, 0])
  context.fill()
  context.fillStyle = theme.grip
  context.fillRect(left + 1.5, y + height / 2 - 4, 1, 8)
}

import { clamp } from '#schema/record-reading'
import { extractPicture, fitInto, lastFrameOf, readPngSize } from './extract-picture'
import { probeHeaders } from './probe-media'
import { runFfmpeg } from './run-ffmpeg'

export interface ContinuityTailFrame {
  /** A PNG of the video's own size. */
  data: Buffer
  width: number
  height: number
  sourceDurationSeconds: number | null
  /** How long before the end it is shown. */
  tailOffsetSeconds: number
  selectionMethod: 'stable_window' | 'fixed_offset'
}

interface TimeSegment {
  startSeconds: number
  endSeconds: number
}

const DEFAULT_TAIL_OFFSET_SECONDS = 0.1
const WINDOW_SECONDS = 1.5
const SHORTEST_WINDOW_SECONDS = 0.4
const SHORTEST_STILL_SECONDS = 0.18
/** Kept from the edges of a steady stretch, and from the end. */
const MARGIN_SECONDS = 0.08

/** A late, steady picture that isn't black, from which the next shot can go on. The very last one is often blurred. */
export async function extractStableVideoTailFrame(filePath: string): Promise<ContinuityTailFrame> {
  const probe = await probeHeaders(filePath, 'video')
  if (!probe) throw new Error('Continuity source is not a readable video.')
  const { durationSeconds } = probe
  const stableOffset = durationSeconds ? await detectStableTailOffset(filePath, durationSeconds) : null
  const tailOffsetSeconds = stableOffset ?? fixedTailOffset(durationSeconds)
  // Without a duration, ffmpeg would take the first frame for one near the end.
  const nearEnd = durationSeconds ? [{ input: ['-sseof', `-${tailOffsetSeconds.toFixed(3)}`, '-i', filePath] }] : []
  const data = await extractPicture(filePath, [...nearEnd, ...lastFrameOf(filePath)], { purpose: 'continuity frame' })
  const selectionMethod = stableOffset === null ? 'fixed_offset' : 'stable_window'
  return { data, ...readPngSize(data), sourceDurationSeconds: durationSeconds, tailOffsetSeconds, selectionMethod }
}

function fixedTailOffset(seconds: number | null): number {
  return seconds ? Math.min(0.5, Math.max(0.1, 0.05 * seconds), Math.max(0.01, 0.5 * seconds)) : DEFAULT_TAIL_OFFSET_SECONDS
}

/** Null also when the analysis fails: the fixed offset serves then. */
async function detectStableTailOffset(filePath: string, durationSeconds: number): Promise<number | null> {
  const span = Math.min(WINDOW_SECONDS, durationSeconds)
  if (span < SHORTEST_WINDOW_SECONDS) return null
  const filter = `setpts=PTS-STARTPTS,${fitInto(192)},blackdetect=d=0.08:pic_th=0.90,freezedetect=n=-35dB:d=${SHORTEST_STILL_SECONDS}`
  const input = ['-loglevel', 'info', '-sseof', `-${span.toFixed(3)}`, '-i', filePath]
  const run = await runFfmpeg([...input, '-map', '0:v:0', '-an', '-vf', filter, '-f', 'null', '-']).catch(() => undefined)
  return run?.code === 0 ? chooseStableTailOffset(run.text, durationSeconds) : null
}

export function chooseStableTailOffset(analysis: string, durationSeconds: number): number | null {
  const span = Math.min(WINDOW_SECONDS, durationSeconds)
  const black = parseBlackSegments(analysis)
  const isBlack = (time: number) => black.some(({ startSeconds, endSeconds }) => time >= startSeconds && time <= endSeconds)
  const [latest] = parseFreezeSegments(analysis)
    .filter(
      ({ startSeconds: start, endSeconds: end }) =>
        end - start >= SHORTEST_STILL_SECONDS && end >= span - 0.75 && !isBlack((start + end) / 2),
    )
    .toSorted((first, second) => second.endSeconds - first.endSeconds)
  if (!latest) return null
  const capturePoint = Math.max(latest.startSeconds + MARGIN_SECONDS, latest.endSeconds - MARGIN_SECONDS)
  return clamp(span - capturePoint, MARGIN_SECONDS, Math.max(MARGIN_SECONDS, durationSeconds - 0.01))
}

function parseBlackSegments(text: string): TimeSegment[] {
  return [...text.matchAll(/black_start:(-?\d+(?:\.\d+)?)\s+black_end:(-?\d+(?:\.\d+)?)/g)]
    .filter(([, start, end]) => Number(end) > Number(start))
    .map(([, start, end]) => ({ startSeconds: Math.max(0, Number(start)), endSeconds: Number(end) }))
}

function parseFreezeSegments(text: string): TimeSegment[] {
  const segments: TimeSegment[] = []
  let startSeconds: number | undefined
  for (const [, edge, time] of text.matchAll(/lavfi\.freezedetect\.freeze_(start|end):\s*(-?\d+(?:\.\d+)?)/g)) {
    if (edge === 'start') startSeconds = Math.max(0, Number(time))
    else if (startSeconds !== undefined && Number(time) > startSeconds) {
      segments.push({ startSeconds, endSeconds: Number(time) })
      startSeconds = undefined
    }
  }
  return segments
}

export const PREVIEW_FRAMES_PER_SECOND = 24

export const formatTimelineTime = (seconds: number) => `${seconds.toFixed(2)}s`

/** Evenly spread from 0 to the end, in whole seconds where the duration allows it. */
export function timelineTicks(duration: number): number[] {
  const parts = [10, 9, 8, 7, 6, 5, 4].find((count) => duration % count === 0) ?? 4
  return Array.from({ length: parts + 1 }, (_, tick) => Math.round((duration * tick * 100) / parts) / 100)
}

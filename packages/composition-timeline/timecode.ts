import { numberOr } from '#schema/record-reading'

const pad = (value: number) => `${Math.floor(value)}`.padStart(2, '0')
const readSeconds = (seconds: number) => Math.max(0, numberOr(seconds, 0))

/** Minutes and whole seconds. */
export const formatTimelineDuration = (seconds: number): string => `${pad(readSeconds(seconds) / 60)}:${pad(readSeconds(seconds) % 60)}`

/** With the tenths of a second, where there are any. */
export function formatPreciseDuration(seconds: number): string {
  const tenths = Math.round(readSeconds(seconds) * 10)
  return formatTimelineDuration(tenths / 10) + (tenths % 10 === 0 ? '' : `.${tenths % 10}`)
}

/** Minutes, seconds and frames. */
export function formatTimecode(seconds: number, fps: number): string {
  const rate = Math.round(numberOr(fps, 0)) > 0 ? Math.round(fps) : 30
  // Steps of a frame add up to a hair less than the frame that they reach.
  const frames = Math.floor(readSeconds(seconds) * rate + 1e-6)
  return `${formatTimelineDuration(frames / rate)}:${pad(frames % rate)}`
}

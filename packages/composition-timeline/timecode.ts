import { formatMediaTime } from '#schema/format-media-time'
import { numberOr } from '#schema/record-reading'

const readSeconds = (seconds: number) => Math.max(0, numberOr(seconds, 0))

/** With the tenths of a second, where there are any. */
export function formatPreciseDuration(seconds: number): string {
  const tenths = Math.round(readSeconds(seconds) * 10)
  return formatMediaTime(tenths / 10) + (tenths % 10 === 0 ? '' : `.${tenths % 10}`)
}

/** With the hundredths of a second, which tell every frame from the next. */
export function formatTimecode(seconds: number): string {
  // Steps of a frame add up to a hair less than the frame that they reach.
  const hundredths = Math.floor(readSeconds(seconds) * 100 + 1e-6)
  return `${formatMediaTime(hundredths / 100)}.${String(hundredths % 100).padStart(2, '0')}`
}

/** Such as "00:01:02.003". */
export function formatVideoFrameTimestamp(seconds: number | null | undefined): string {
  // Rounding to whole milliseconds comes before the split, so 59.9996 carries over and gives
  // "00:01:00.000". Null, NaN, infinite and negative input all give zero.
  const total = Number.isFinite(seconds) ? Math.max(0, Math.round(seconds! * 1000)) : 0
  const clock = [total / 3_600_000, (total / 60_000) % 60, (total / 1000) % 60]
  return `${clock.map((part) => pad(Math.floor(part), 2)).join(':')}.${pad(total % 1000, 3)}`
}

function pad(value: number, length: number): string {
  return String(value).padStart(length, '0')
}

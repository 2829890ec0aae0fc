/** Of animation, whose sheets tell lengths as "2+12": seconds and frames. */
const FRAMES_PER_SECOND = 24

const UNIT = /\s*(?:s|secs?\.?|seconds?|秒|秒[钟鐘間]|"|”|''|′′)$/iu
/** Some countries write "2,5". */
const PLAIN = /^\d+(?:[.,]\d+)?$/u
const CLOCK = /^(?:(\d{1,2}):)?(\d{1,2}):([0-5]\d(?:[.,]\d+)?)$/u
const FRAMES = [/^(\d*)\s*\+\s*(\d{1,2})$/u, /^(?:(\d+)\s*秒)?\s*(\d{1,2})\s*(?:コマ|フレーム)$/u]

/** The length that a cell tells, or NaN where it tells none, or could mean several. */
export function readCellSeconds(cell: string): number {
  const text = cell.normalize('NFKC').trim()
  const number = text.replace(UNIT, '')
  if (PLAIN.test(number)) return toNumber(number)
  const [, hours = '0', minutes, seconds] = CLOCK.exec(text) ?? []
  if (minutes !== undefined && seconds !== undefined) return Number(hours) * 3600 + Number(minutes) * 60 + toNumber(seconds)
  const [, whole, frames] = FRAMES.map((pattern) => pattern.exec(text)).find(Boolean) ?? []
  return Number(frames) < FRAMES_PER_SECOND ? Number(whole ?? 0) + Number(frames) / FRAMES_PER_SECOND : Number.NaN
}

const toNumber = (text: string) => Number(text.replace(',', '.'))

/** Of animation, whose sheets tell lengths as "2+12": seconds and frames. */
const FRAMES_PER_SECOND = 24

const UNIT = /\s*(?:s|secs?\.?|seconds?|秒|秒[钟鐘間]|"|”|''|′′)$/iu
/** Who plans with "about 4s" gives that shot four seconds. */
const ABOUT = /^(?:约|約|大约|大約|~|≈|about\b|approx\.?|ca\.)\s*|\s*(?:左右|程度|くらい|ぐらい)$/giu
/** Some countries write "2,5". */
const PLAIN = /^\d+(?:[.,]\d+)?$/u
const CLOCK = /^(?:(\d{1,2}):)?(\d{1,2}):([0-5]\d(?:[.,]\d+)?)$/u
/** "1分20秒", "2 min" and "0'05"". Without the last mark, the latter could tell seconds and frames. */
const MINUTES = [
  /^(\d{1,2})\s*(?:分[钟鐘間]?|min\.?)\s*(?:([0-5]?\d(?:[.,]\d+)?)\s*(?:秒|s|secs?\.?)?)?$/iu,
  /^(\d{1,2})\s*['′’]\s*([0-5]?\d(?:[.,]\d+)?)\s*(?:"|”|''|′′)$/u,
]
const FRAMES = [/^(\d*)\s*\+\s*(\d{1,2})$/u, /^(?:(\d+)\s*秒)?\s*(\d{1,2})\s*(?:コマ|フレーム)$/u]

/** Of film, and of television in most countries and in others. */
const FRAME_RATES = [FRAMES_PER_SECOND, 25, 30]
const THREE_PARTS = /^(\d{1,2}):([0-5]?\d):(\d{2})$/u

/**
 * Shots are seldom as long as "0:02:12" says as hours, minutes and seconds. Where all lengths of a column can be those of shots only
 * as minutes, seconds and frames, they are that. Answers how many frames a second has then.
 */
export function findFrameRate(cells: readonly string[], canBeShot: (seconds: number) => boolean): number | undefined {
  const lengths = cells.flatMap((cell) => readThreeParts(cell) ?? [])
  if (lengths.every(({ first, second, third }) => canBeShot(first * 3600 + second * 60 + third))) return undefined
  const rate = FRAME_RATES.find((frames) => lengths.every(({ third }) => third < frames))
  return rate && lengths.every((length) => canBeShot(addFrames(length, rate))) ? rate : undefined
}

/** The length that a cell tells in a column with that frame rate. */
export function readFrameSeconds(cell: string, rate: number): number | undefined {
  const length = readThreeParts(cell)
  return length && addFrames(length, rate)
}

interface ThreeParts {
  first: number
  second: number
  third: number
}

function readThreeParts(cell: string): ThreeParts | undefined {
  const [, first, second, third] = THREE_PARTS.exec(cell.normalize('NFKC').trim()) ?? []
  return third === undefined ? undefined : { first: Number(first), second: Number(second), third: Number(third) }
}

const addFrames = ({ first, second, third }: ThreeParts, rate: number) => first * 60 + second + third / rate

/** The length that a cell tells, or NaN where it tells none, or could mean several. */
export function readCellSeconds(cell: string): number {
  // Advertisements write ":05".
  const text = cell.normalize('NFKC').trim().replace(ABOUT, '').replace(/^:/u, '0:')
  const number = text.replace(UNIT, '')
  if (PLAIN.test(number)) return toNumber(number)
  const [, hours = '0', minutes, seconds] = CLOCK.exec(text) ?? []
  if (minutes !== undefined && seconds !== undefined) return Number(hours) * 3600 + Number(minutes) * 60 + toNumber(seconds)
  const [, fullMinutes, rest = '0'] = MINUTES.map((pattern) => pattern.exec(text)).find(Boolean) ?? []
  if (fullMinutes !== undefined) return Number(fullMinutes) * 60 + toNumber(rest)
  const [, whole, frames] = FRAMES.map((pattern) => pattern.exec(text)).find(Boolean) ?? []
  return Number(frames) < FRAMES_PER_SECOND ? Number(whole ?? 0) + Number(frames) / FRAMES_PER_SECOND : Number.NaN
}

const toNumber = (text: string) => Number(text.replace(',', '.'))

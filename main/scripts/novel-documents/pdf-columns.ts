import type { TextItem } from 'pdfjs-dist/types/src/display/api'

export type PdfPiece = Pick<TextItem, 'str' | 'hasEOL' | 'transform' | 'width'> & Partial<Pick<TextItem, 'height'>>

/** Characters that stand side by side without blanks. */
export const CJK =
  '[\\p{Script=Han}\\p{Script=Hiragana}\\p{Script=Katakana}\\u3000-\\u303F\\uFE10-\\uFE19\\uFE30-\\uFE48\\uFF01-\\uFFEF“”‘’…—]'
const BLANKS_AT_CJK = new RegExp(`(?<=${CJK})\\s+|\\s+(?=${CJK})`, 'gu')

/** A reading comes right before or after its word in the file, or at the end of its line or column. */
const NEAR = 200
const KANA = /^[\p{Script=Hiragana}\p{Script=Katakana}ー・\s]+$/u
/** Of the letters of the word. */
const READING_HEIGHT = 0.65
/** In letter heights: from a word's foot to that of its reading, or from its column to that beside it. */
const READING_DISTANCE = [0.5, 1.7] as const
/** In letter heights. Words with a reading can stand a little aside; the next column is further away. */
const COLUMN_WIDTH = 0.75

/** The page as it is read: down its columns where it is set so, and without the readings of its words, which break up their lines. */
export function arrangePieces(pieces: readonly PdfPiece[]): readonly PdfPiece[] {
  const read = withoutReadings(pieces)
  if (isVertical(read)) return joinColumns(read)
  return read.length < pieces.length ? endLines(read) : pieces
}

/** They stand small above or beside their words. */
function withoutReadings(pieces: readonly PdfPiece[]): PdfPiece[] {
  const isReading = (piece: PdfPiece, place: number) =>
    KANA.test(piece.str) &&
    piece.str.trim() !== '' &&
    pieces.slice(Math.max(0, place - NEAR), place + NEAR).some((word) => standsAt(word, piece))
  return pieces.filter((piece, place) => !isReading(piece, place))
}

function standsAt(word: PdfPiece, reading: PdfPiece): boolean {
  if (word.str.trim() === '') return false
  const [height, small] = [heightOf(word), heightOf(reading)]
  if (small > READING_HEIGHT * height) return false
  const [x, y] = placeOf(word)
  const [readingX, readingY] = placeOf(reading)
  const [least, most] = READING_DISTANCE.map((distance) => distance * height) as [number, number]
  const isAbove = readingY - y > least && readingY - y < most && readingX + reading.width > x - small && readingX < x + word.width + small
  const isBeside = readingX - x > least && readingX - x < most && readingY < y + height + small && readingY > y - depthOf(word) - small
  return isAbove || isBeside
}

/** Whether most of the page's characters stand one below the other, as Japanese novels are set. */
function isVertical(pieces: readonly PdfPiece[]): boolean {
  const written = pieces.filter(({ str }) => str.trim() !== '')
  const isBelow = (piece: PdfPiece, place: number) => {
    if (depthOf(piece) > 1.5 * heightOf(piece)) return true
    const previous = written[place - 1]
    if (!previous || Array.from(previous.str.trim()).length > 1) return false
    const [[x, y], [nextX, nextY]] = [placeOf(previous), placeOf(piece)]
    const height = heightOf(previous)
    return Math.abs(nextX - x) < COLUMN_WIDTH * height && y - nextY > 0 && y - nextY < 1.5 * height
  }
  return written.length > 1 && written.filter(isBelow).length > written.length / 2
}

/** A line for each column. Blanks stand only between words of other writings, which lie on their side. */
function joinColumns(pieces: readonly PdfPiece[]): PdfPiece[] {
  const columns: PdfPiece[] = []
  let above: PdfPiece | undefined
  for (const piece of pieces) {
    const column = columns.at(-1)
    if (piece.str.trim() === '') {
      if (column) column.str += piece.str
      continue
    }
    const isNext = !column || !above || isAside(above, piece, 0) || placeOf(piece)[1] > placeOf(above)[1] + heightOf(piece)
    if (isNext) columns.push({ ...piece, hasEOL: true })
    else column.str += piece.str
    above = piece
  }
  return columns.map((column) => ({ ...column, str: column.str.replace(BLANKS_AT_CJK, '') }))
}

/** The pieces with the ends of their lines, as their places tell them. */
function endLines(pieces: readonly PdfPiece[]): PdfPiece[] {
  const written = pieces.filter(({ str }) => str !== '')
  return written.map((piece, place) => {
    const next = written[place + 1]
    return next ? { ...piece, hasEOL: isAside(piece, next, 1) } : piece
  })
}

/** Whether the other piece lies on another column (axis 0) or line (axis 1). */
const isAside = (piece: PdfPiece, other: PdfPiece, axis: 0 | 1) =>
  Math.abs(placeOf(other)[axis] - placeOf(piece)[axis]) > COLUMN_WIDTH * Math.max(heightOf(piece), heightOf(other))

const placeOf = ({ transform }: PdfPiece) => (transform as number[]).slice(4) as [x: number, y: number]
/** Fonts for vertical lines give several characters at once. */
const depthOf = (piece: PdfPiece) => Math.max(heightOf(piece), piece.height ?? 0)
const heightOf = ({ transform }: PdfPiece) => Math.hypot(...((transform as number[]).slice(2, 4) as [number, number]))

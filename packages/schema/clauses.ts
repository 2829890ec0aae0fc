import { cutText } from './record-reading'

/** A full stop behind them ends no sentence. So it is with the initials of a name. */
const ABBREVIATED = 'Mrs?|Ms|Mx|Messrs|Dr|St|Mme|Mlle|Prof|Rev|Hon|Capt|Col|Gen|Maj|Sgt|Lt|Cpl|Jr|Sr|[A-Z]'

/** For patterns in which letter case counts. */
export const ABBREVIATED_NAME_PART = `\\b(?:${ABBREVIATED})\\.`

const SENTENCE_ENDS = `[;；。]|(?<!\\b(?:${ABBREVIATED}))\\.(?!\\d)`
const SENTENCE_END = new RegExp(`(?:${SENTENCE_ENDS})+`, 'u')
const CLAUSE_END = new RegExp(`(?:${SENTENCE_ENDS}|，|,(?!\\d))+`, 'u')

/** What a text says, piece by piece, without the marks between them: "Mrs. Pike waits, 1.5 m away." says two things. */
export function splitClauses(text: string | undefined): string[] {
  return splitAt(CLAUSE_END, text)
}

/** The same, with the commas of each sentence. */
export function splitSentences(text: string | undefined): string[] {
  return splitAt(SENTENCE_END, text)
}

function splitAt(end: RegExp, text = ''): string[] {
  const parts = text.split(end).map((part) => part.trim())
  return parts.filter(Boolean)
}

/** Those of a Japanese text, and the items of a Chinese list as well. */
const ANY_CLAUSE_END = new RegExp(`${CLAUSE_END.source}|、`, 'gu')
const WORD = /[\p{Script=Latin}\p{N}]/u
const LAST_WORD = /[\p{Script=Latin}\p{N}.,'’-]+$/u

/** The beginning of a description, up to the end of a clause, or else of a word or number. */
export function cutAtClause(text: string, maxLength: number): string {
  if (text.length <= maxLength) return text
  // A clause that ends sooner says too little.
  const ends = Array.from(text.matchAll(ANY_CLAUSE_END), ({ index }) => index)
  const end = ends.findLast((position) => position <= maxLength && position >= maxLength / 4)
  if (end !== undefined) return text.slice(0, end)
  const start = cutText(text, maxLength)
  const isInsideWord = WORD.test(text.charAt(maxLength)) && WORD.test(start.slice(-1))
  return (isInsideWord && start.replace(LAST_WORD, '').trim()) || start
}

/** What modifies the words behind its comma: "その上にはおった、紺の外套", "a long, narrow room". */
const MODIFIER = /(?:[\p{Script=Hiragana}的]|\ban? [\p{Ll}-]+)$/u

/** The clauses with which a description begins, as many as come nearest to the length. */
export function tellFirstClauses(text: string, length: number): string {
  const isEnd = ({ 0: mark, index }: RegExpExecArray) => !/[，、,]/u.test(mark) || !MODIFIER.test(text.slice(0, index))
  const ends = [...text.matchAll(ANY_CLAUSE_END)].filter(isEnd).map(({ index }) => index)
  const distanceOf = (end: number) => Math.abs(end - length)
  const nearest = ends.reduce((best, end) => (distanceOf(end) < distanceOf(best) ? end : best), text.length)
  return distanceOf(nearest) <= length / 2 ? text.slice(0, nearest) : cutAtClause(text, length)
}

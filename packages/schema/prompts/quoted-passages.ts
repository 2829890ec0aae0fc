import { WORD_APOSTROPHE } from '../production/voices/dialogue'

const DOUBLE_QUOTED = '["“][^"“”]*["”]|「[^「」]*」|『[^『』]*』'
const LATIN = '\\p{Script=Latin}'
// An apostrophe inside a word is no quotation mark.
const SINGLE_QUOTED = `(?!${WORD_APOSTROPHE})(?<!${LATIN})['‘](?:[^'‘’]|${WORD_APOSTROPHE})*['’](?!${LATIN})`

const doubleQuotedPattern = new RegExp(DOUBLE_QUOTED, 'gu')
const quotedPattern = new RegExp(`${DOUBLE_QUOTED}|${SINGLE_QUOTED}`, 'gu')

export interface QuotedPassage {
  /** Where the opening mark stands. */
  start: number
  /** Behind the closing mark. */
  end: number
  /** Without the marks. */
  text: string
}

/** Tells of an offset whether somebody says it. A mark that is never closed on its line, such as that of 5", says nothing. */
export function readSpokenPlaces(text: string): (offset: number) => boolean {
  const spoken = findQuotedPassages(text, 'double').filter((passage) => !passage.text.includes('\n'))
  return (offset) => spoken.some(({ start, end }) => offset > start && offset < end)
}

/** The passages whose closing mark matches their opening one. */
export function findQuotedPassages(text: string, marks: 'double' | 'all' = 'all'): QuotedPassage[] {
  return Array.from(text.matchAll(marks === 'double' ? doubleQuotedPattern : quotedPattern), ({ 0: passage, index }) => ({
    start: index,
    end: index + passage.length,
    text: passage.slice(1, -1),
  }))
}

import { escapePattern } from '../prompt-text'

/** Where a text holds an asset's name. Offsets count UTF-16 code units; `end` is behind the name. */
export interface AssetNameRange {
  start: number
  end: number
  /** The name that was looked for, not the text that was found. */
  label: string
  /** Whether an at sign stands right before it. */
  explicit: boolean
}

const LATIN = '[\\p{Script=Latin}\\p{Nd}_]'
const LATIN_NAME = new RegExp(`^${LATIN}(?:${LATIN}|[ .'’-])*$`, 'u')
const KATAKANA = '[ァ-ヺー]'
const KATAKANA_NAME = new RegExp(`^${KATAKANA}+$`, 'u')

const QUOTATION_MARKS = new Map([
  ['"', '"'],
  ['“', '”'],
  ['「', '」'],
  ['『', '』'],
])

/** Names and texts are compared in this form: width forms, "＠" among them, and letter case don't count. */
export function normalizeMentionText(text: string | undefined): string {
  return normalizeMentionPrefix(text ?? '').trim()
}

/** For the text behind an at sign, where a blank means that no name follows. */
export function normalizeMentionPrefix(text: string): string {
  return text.normalize('NFKC').toLowerCase()
}

/** Texts that differ only in width forms, letter case, blanks and punctuation are the same. */
export function normalizeForMatch(text: string | null | undefined): string {
  return (text ?? '')
    .normalize('NFKC')
    .replace(/[\s\p{P}\p{S}]+/gu, '')
    .toLowerCase()
}

export function isSingleCharacter(name: string): boolean {
  return /^.$/su.test(name.trim())
}

const INSIDE_WORD = /^(?:\p{Script=Latin}{2}|\p{Nd}{2}|[ァ-ヺー]{2})$/u

/** Whether a name that ends there would be the beginning of a longer word: "@Anna" doesn't mention Ann. */
export function isInsideWord(text: string, offset: number): boolean {
  return INSIDE_WORD.test(text.slice(offset - 1, offset + 1))
}

/** Longer names claim their text first: "Li Street" is no "Li". Of those that differ in letter case, the one that is written so. */
export function findNonOverlappingAssetNames(text: string, names: readonly string[]): AssetNameRange[] {
  const ranges: AssetNameRange[] = []
  const folded = text.toLowerCase()
  // Most names don't occur at all, and that is told much faster than where one stands.
  const labels = [...new Set(names.map((name) => name.trim()))].filter((name) => name !== '' && folded.includes(name.toLowerCase()))
  for (const label of labels.sort((first, second) => second.length - first.length)) {
    for (const { start, end } of findName(text, label)) {
      if (ranges.some((range) => start < range.end && range.start < end)) continue
      const written = text.slice(start, end)
      ranges.push({ start, end, label: labels.includes(written) ? written : label, explicit: followsAtSign(text, start) })
    }
  }
  return ranges
}

const SOUNDS = 'voice|call|cry|shout|scream|whisper|laugh(?:ter)?|sobs?|song|singing|cough(?:ing)?|snor(?:e|ing)|footsteps|steps'
const SOUND_OF_THEM = new RegExp(`^(?:['’]s (?:[\\w-]+ )?(?:${SOUNDS})\\b|的[^\\s，。；、]{0,4}声|の[^\\s、。]{0,6}(?:声|足音))`, 'iu')

/** Whoever is called "the voice" as well isn't seen where that is heard. */
const NAME_OF_VOICE = /(?:\bvoice|的声音?|の声)$/iu

/** Like `findNonOverlappingAssetNames`, in the description of a picture. Whose voice somebody hears in it isn't seen there. */
export function findShownNames(text: string, names: readonly string[]): AssetNameRange[] {
  return findNonOverlappingAssetNames(text, names).filter(
    ({ label, end }) => !NAME_OF_VOICE.test(label) && !SOUND_OF_THEM.test(text.slice(end, end + 40)),
  )
}

/** Whether the text names the asset, with an at sign or without one. */
export function holdsAssetName(text: string, name: string): boolean {
  return findName(text, name.trim()).length > 0
}

/** "@Anna" doesn't mention Ann. */
export function mentionsAssetName(text: string, name: string): boolean {
  return findName(text, name.trim()).some(({ start }) => followsAtSign(text, start))
}

/** The places where the text names the asset without an at sign. */
export function findAssetNameOccurrences(text: string, name: string): { start: number; end: number }[] {
  return findName(text, name.trim()).filter(({ start }) => !followsAtSign(text, start))
}

/** Whether a quotation is open at the offset. Apostrophes and single marks don't count. */
export function isInsideQuotedText(text: string, offset: number): boolean {
  let closingMark: string | undefined
  for (const character of text.slice(0, offset)) {
    if (closingMark === undefined) closingMark = QUOTATION_MARKS.get(character)
    else if (character === closingMark) closingMark = undefined
  }
  return closingMark !== undefined
}

const CAPITALISED_WORD = /^\p{Lu}[^\s.'’-]+$/u

/** Such a name may be an ordinary word as well: Dawn isn't there when Tom rows out at dawn, but the lantern is the Lantern. */
export function isCapitalisedWord(name: string): boolean {
  return CAPITALISED_WORD.test(name)
}

/** What tells the names of a text apart: the hat isn't who is called Hat. */
export function keyOfName(name: string): string {
  const written = name.normalize('NFKC').trim()
  return isCapitalisedWord(written) ? written.charAt(0) + written.slice(1).toLowerCase() : written.toLowerCase()
}

/** Latin names are whole words, and so are those in katakana: "レン" is in no "レンガ". Chinese text has no blanks between them. */
export function wholeName(name: string): string {
  const literal = escapePattern(name)
  const letter = LATIN_NAME.test(name) ? LATIN : KATAKANA_NAME.test(name) ? KATAKANA : undefined
  return letter ? `(?<!${letter})${literal}(?!${letter})` : literal
}

/** Whatever marks and blanks a text is written with. Only words that would run into each other stay apart. */
export function foldWords(text: string | null | undefined): string {
  const spaced = (text ?? '')
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[\s\p{P}\p{S}]+/gu, ' ')
  return spaced.replace(/(?<![\p{Script=Latin}\p{Nd}]) | (?![\p{Script=Latin}\p{Nd}])/gu, '')
}

/** In small letters. Each character of a Chinese or Japanese text is one. */
export function listWords(text: string): string[] {
  return text.toLowerCase().match(/[\p{Script=Latin}\p{Nd}'’]+|[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}ー]/gu) ?? []
}

const segmenter = new Intl.Segmenter('ja', { granularity: 'word' })

/** The text in its words and what stands between them, also where Chinese and Japanese write them without blanks. */
export const segmentWords = (text: string): Intl.SegmentData[] => Array.from(segmenter.segment(text))

/** Where a folded text has the name: no inn is where people sit at dinner. */
export function findWords(folded: string, name: string): readonly number[] {
  const words = foldWords(name)
  return words === '' ? [] : Array.from(folded.matchAll(new RegExp(wholeName(words), 'gu')), ({ index }) => index)
}

/**
 * A single capitalised word is looked for with its capital. Whoever means the ordinary word, too, asks for it in small letters.
 */
function findName(text: string, name: string): { start: number; end: number }[] {
  if (name === '') return []
  const pattern = new RegExp(wholeName(name), 'giu')
  const isWrittenSmall = (found: string, index: number) => /^\p{Ll}/u.test(found) && !followsAtSign(text, index)
  return Array.from(text.matchAll(pattern))
    .filter(({ 0: found, index }) => !isCapitalisedWord(name) || !isWrittenSmall(found, index))
    .map(({ 0: found, index }) => ({ start: index, end: index + found.length }))
}

function followsAtSign(text: string, start: number): boolean {
  return start > 0 && '@＠'.includes(text.charAt(start - 1))
}

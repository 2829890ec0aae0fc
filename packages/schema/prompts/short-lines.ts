import { escapePattern } from './prompt-text'

/** Without a mark of any kind, only the verb can tell "shouts" from "hums". */
export const INTRODUCES_SPEECH =
  /(?:[:：]|[说说道喊问問叫答](?:着|了)?(?:一[声句])?|\b(?:say|said|ask|shout|yell|call|whisper|mutter|repl(?:y|ie))(?:s|ed)?)\s*$/iu
export const JAPANESE_QUOTATIVE = /^\s*(?:と|って)/u

const SHORT_LINE = /^[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}ー]{1,2}$/u
const NO_LETTER = '[^\\p{L}\\p{N}]'
const BEGINS_LINE = new RegExp(`(?:^|${NO_LETTER})$`, 'u')
const ENDS_LINE = new RegExp(`^(?:$|${NO_LETTER})`, 'u')

/** Where no blanks part the words, a text may hold so short a line only as a piece of another word: 好 of 好像, はい of はいて. */
export function isPieceOfWord(text: string, line: string): boolean {
  const words = line.replace(new RegExp(NO_LETTER, 'gu'), '')
  if (!SHORT_LINE.test(words)) return false
  const places = text.matchAll(new RegExp(Array.from(words, escapePattern).join(`${NO_LETTER}*`), 'gu'))
  return !Array.from(places).some(({ 0: found, index }) => {
    const [before, after] = [text.slice(Math.max(0, index - 12), index), text.slice(index + found.length)]
    return (BEGINS_LINE.test(before) || INTRODUCES_SPEECH.test(before)) && (ENDS_LINE.test(after) || JAPANESE_QUOTATIVE.test(after))
  })
}

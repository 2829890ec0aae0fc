import { wholeName } from '../../prompts/mentions/asset-name-search'
import { splitFormName } from '../assets/character-forms'

// "The ring" is the gold ring, but "the sticks" of a nest aren't the nest, and "brushes" aren't one brush. Where a sentence has such a word
// for a thing, the word stays, and the mention stands beside it.

const ARTICLE = /^(?:an?|the|this|that|his|her|its|their|my|our|your)\s+/iu

/** What stands behind the noun in English: "a cup of tea" is a cup, and no tea. */
const BEHIND_NOUN = /\s(?:of|with|in|on|from|for|that|which)\s.*$/iu

/** Whether the word is the thing's own name, or the end of it, which says what it is. */
function isNameOfThing(word: string, name: string): boolean {
  const noun = word.normalize('NFKC').trim().replace(ARTICLE, '')
  const ending = new RegExp(`${wholeName(noun)}$`, 'iu')
  const names = [name, splitFormName(name)?.person ?? name].map((own) => own.normalize('NFKC').trim())
  return names.some((own) => own.toLowerCase() === noun.toLowerCase() || ending.test(own.replace(BEHIND_NOUN, '')))
}

/** In the place of a word for the thing. */
export function mentionThing(word: string, name: string): string {
  const mention = `@${name}`
  if (isNameOfThing(word, name)) return ARTICLE.test(name) ? mention : `${ARTICLE.exec(word)?.[0] ?? ''}${mention}`
  return /\p{Script=Latin}$/u.test(word) ? `${word} (${mention})` : `${word}（${mention}）`
}

/**
 * In the place of another name of the place. What only goes on behind its own stays, since it may be the beginning of a word: 柳条沟 is also
 * 柳条沟站, but 柳条沟站台 is its platform. Without the blank, that would be read as the other name again.
 */
export function mentionPlaceAs(word: string, name: string): string {
  const rest = word.startsWith(name) ? word.slice(name.length) : ''
  return CHARACTER_OF_WORD.test(rest) ? `@${name} ${rest}` : `@${name}`
}

const CHARACTER_OF_WORD = /^[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]/u

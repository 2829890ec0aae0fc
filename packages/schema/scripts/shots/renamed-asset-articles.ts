import { findNonOverlappingAssetNames, normalizeMentionText } from '../../prompts/mentions/asset-name-search'
import { isProperName } from '../mentions/mention-candidates'
import { isMentioned, type NewName, replaceNames } from './renamed-asset-search'
import type { RenamedWord } from './renamed-asset-sentences'

const ARTICLE = String.raw`(?<![\p{L}\p{N}'’-])(?:an?|the)\s+`
const [ARTICLES, FIRST, LAST] = [new RegExp(ARTICLE, 'giu'), new RegExp(`^${ARTICLE}`, 'iu'), new RegExp(`${ARTICLE}$`, 'iu')]

/** "The woman in the blue bonnet" is the woman in a blue bonnet. */
export const isSameButForArticles = (name: string, other: string): boolean =>
  normalizeMentionText(name.replace(ARTICLES, '')) === normalizeMentionText(other.replace(ARTICLES, ''))

export const withoutFirstArticle = (name: string): string => name.replace(FIRST, '')

/** Earlier versions have left "the Josie". */
export const withoutArticlesBefore = (text: string, names: readonly string[]): string =>
  replaceNames(
    text,
    findNonOverlappingAssetNames(text, names).flatMap(({ start, explicit }) => {
      const end = explicit ? start - 1 : start
      const [article = ''] = LAST.exec(text.slice(0, end)) ?? []
      return article ? { start: end - article.length, end, name: '' } : []
    }),
  )

type Renamed = RenamedWord & NewName

/**
 * Leaves out the article before a name that has none, or its own: the small boy is called Josie, and the gate "the iron gate". It is kept with
 * the word, and comes back with a name that needs one. `ofCharacters` are the new names that people have.
 */
export function fitArticles(text: string, words: readonly Renamed[], ofCharacters: readonly string[]) {
  const articles: NewName[] = []
  const renamed = words.map(({ article: left, ...word }): Renamed => {
    const { start, end, name, written = text.slice(start, end) } = word
    const at = isMentioned(text, start) ? start - 1 : start
    const isNamed = FIRST.test(name) || (isNoun(written) && standsAlone(name, ofCharacters.includes(name)))
    const article = isNamed && name !== written ? (left ?? LAST.exec(text.slice(0, at))?.[0]) : undefined
    if (!left && article) articles.push({ start: at - article.length, end: at, name: '' })
    if (left && !article) articles.push({ start: at, end: at, name: left })
    return article ? { ...word, name: /^\p{Lu}/u.test(article) ? capitalize(name) : name, article } : word
  })
  return { renamed, articles }
}

const capitalize = (name: string) => name.charAt(0).toUpperCase() + name.slice(1)

/** The Captain may be called the Admiral now. */
const isNoun = (name: string) => /(?:^|\s)\p{Ll}/u.test(name)

/** Josie, or Hattie's kitchen, but perhaps the Red Lion. */
const standsAlone = (name: string, isCharacter: boolean) => (isCharacter ? isProperName(name) : /^\p{Lu}.*['’]s\s\p{Ll}/u.test(name))

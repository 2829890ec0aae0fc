import { isSingleCharacter } from '../../prompts/mentions/asset-name-search'
import { fitArticles } from './renamed-asset-articles'
import { findFormerNames, type NewName, type NewNames, replaceNames } from './renamed-asset-search'

type Names = Readonly<Record<string, string>>

/** A text in which assets have the new names by their former ones, also where somebody says them. `names` are those of all assets. */
export const renameInStory = (text: string, newNames: Names, names: readonly string[]): string =>
  renameWords(text, withoutSingleCharacters(newNames), names)

/** The same for a text in which also a single character is a name. */
export const renameWords = (text: string, newNames: NewNames, names: readonly string[]): string =>
  replaceNames(text, findWords(text, newNames, names))

/**
 * Stories in which an asset has another name, without the article that a person's name lacks, and the names that give back the former ones:
 * with the words behind them where one name takes the place of several. There are none where somebody else is called so already.
 */
export function retellStories(texts: readonly string[], newNames: Names, names: readonly string[], isCharacter: boolean) {
  const told = texts.map((text) => {
    const words = findWords(text, withoutSingleCharacters(newNames), names)
    const { renamed, articles } = fitArticles(text, words, isCharacter ? words.map(({ name }) => name) : [])
    const changes = renamed.map(({ start, end, name }) => ({
      ...{ end, name },
      start: articles.find((article) => article.end === start)?.start ?? start,
    }))
    return { text, changes, renamed: replaceNames(text, changes) }
  })
  const invert = (wordsBehind: number) => Object.fromEntries(told.flatMap(({ text, changes }) => listPhrases(text, changes, wordsBehind)))
  const bareNames = Object.fromEntries(Object.entries(newNames).map(([former, name]) => [name, former]))
  // The brass key that becomes the key again isn't called so yet.
  const isTaken = texts.some((text) => renameInStory(text, bareNames, [...Object.keys(newNames), ...names]) !== text)
  const isTakenBackBy = (former: Names) => told.every(({ text, renamed }) => renameInStory(renamed, former, names) === text)
  const inverses = isTaken ? [] : [() => bareNames, ...WORDS_BEHIND.map((count) => () => invert(count))]
  return {
    renamed: told.map(({ renamed }) => renamed),
    formerNames: inverses.map((tell) => tell()).find(isTakenBackBy),
    isTaken,
  }
}

const WORDS_BEHIND = [1, 2, 4, 8]

/** "Josie asked" was "the small boy asked". */
function listPhrases(text: string, changes: readonly NewName[], wordsBehind: number): [string, string][] {
  return changes.map(({ start, end, name }) => {
    const next = Math.min(text.length, ...changes.flatMap((other) => (other.start >= end ? other.start : [])))
    const [behind = ''] = new RegExp(`^(?:[^\\p{L}\\p{N}]*[\\p{L}\\p{N}'’]+){0,${wordsBehind}}`, 'u').exec(text.slice(end, next)) ?? []
    return [name + behind, text.slice(start, end) + behind]
  })
}

const withoutSingleCharacters = (newNames: Names): NewNames =>
  // "信" is a letter as well as a name.
  new Map(Object.entries(newNames).filter(([former]) => !isSingleCharacter(former)))

function findWords(text: string, newNames: NewNames, names: readonly string[]): NewName[] {
  return findFormerNames(text, newNames, [...newNames.keys(), ...names]).map(({ start, end, former, name }) => {
    const written = text.slice(start, end)
    const isShouted = written !== former && written === former.toUpperCase()
    return { start, end, name: isShouted ? name.toUpperCase() : name }
  })
}

import type { GeneratedScript, GeneratedScriptAsset, GeneratedScriptShot } from '../../production/generated-script'
import { findWords, foldWords, normalizeMentionText } from '../../prompts/mentions/asset-name-search'
import { listAssetNames } from '../mentions/mention-candidates'
import { identifyPersons, nameInScript, splitFormName } from './character-forms'

/** What shots need and no asset is called. */
export interface UnknownName {
  name: string
  shots: GeneratedScriptShot[]
}

/**
 * The asset that a name means, where nobody could be asked. Storyboard and assets quote the same story, so of several looks or places
 * that no shot calls by their own names it is the one that the story tells of nearest to these shots.
 */
type Guess = (
  script: GeneratedScript,
  unknown: UnknownName,
  unused: readonly GeneratedScriptAsset[],
  /** In the form of `foldWords`. */
  story: string,
) => GeneratedScriptAsset | undefined

export const guessByName: Guess = ({ characters, scenes, props }, unknown, unused, story) => {
  const { name } = unknown
  const findLook = (assets: readonly GeneratedScriptAsset[]) => {
    const looks = listLooks(assets, name, unused)
    return findNearest(looks, unknown, story) ?? looks[0]
  }
  const findChanged = () => [findLook(scenes)].find((place) => place && isForm(place)) ?? findLook(props)
  const look = findLook(characters) ?? (splitFormName(name) && findChanged())
  return look ?? findByEnding([...characters, ...scenes, ...props], name, unused)
}

export const guessPlace: Guess = (_script, unknown, unused, story) => {
  const places = isPlace(unknown) ? unused.filter(({ kind }) => kind === 'scene') : []
  return findNearest(keepMostAlike(places, unknown.name), unknown, story)
}

/** Whether one of its shots plays there. */
export function isPlace({ name, shots }: UnknownName): boolean {
  return shots.some(({ directorPlan }) => {
    const location = foldWords(directorPlan?.sceneLocation)
    return [location, location.replace(/\b(?:the|an?) /gu, '')].some((place) => findWords(place, name).length > 0)
  })
}

/** "济和堂·后院" is a place of its own, and no other look of the 济和堂. */
const isForm = (asset: GeneratedScriptAsset) => splitFormName(nameInScript(asset)) !== undefined

/** What the name can mean of the person, place or thing that it begins with. A look that no asset shows is the everyday one. */
function listLooks(assets: readonly GeneratedScriptAsset[], name: string, unused: readonly GeneratedScriptAsset[]) {
  const called = normalizeMentionText(splitFormName(name)?.person ?? name)
  const subjectOf = identifyPersons(assets)
  const known = assets.find((asset) => listAssetNames(asset).map(normalizeMentionText).includes(called))
  const subject = (known && subjectOf.get(known.id)) ?? called
  const looks = assets.filter(({ id }) => subjectOf.get(id) === subject)
  const unnamed = looks.filter((look) => isForm(look) && unused.includes(look))
  return [unnamed, looks.filter((look) => !isForm(look)), looks].find((found) => found.length > 0) ?? []
}

const QUOTE_BEGINNING = 24

/** Nothing when the story tells of none. */
function findNearest(assets: readonly GeneratedScriptAsset[], { shots }: UnknownName, story: string): GeneratedScriptAsset | undefined {
  const locate = ({ sourceEvidence = [] }: Pick<GeneratedScriptShot, 'sourceEvidence'>) => {
    const quotes = sourceEvidence.map((quote) => foldWords(quote).slice(0, QUOTE_BEGINNING)).filter(Boolean)
    return quotes.map((quote) => story.indexOf(quote)).filter((place) => place >= 0)
  }
  const moments = shots.flatMap(locate)
  const told = assets.flatMap((asset) => {
    const places = locate(asset)
    const gaps = places.length > 0 ? moments.map((moment) => Math.min(...places.map((place) => Math.abs(place - moment)))) : []
    return gaps.length > 0 ? { asset, gap: gaps.reduce((sum, gap) => sum + gap) } : []
  })
  return told.toSorted((first, second) => first.gap - second.gap)[0]?.asset
}

const DETERMINER = /^(?:the|an?|his|her|their|my|our)\s+|^[那这一]\p{Script=Han}(?=\p{Script=Han}{2})|^[そあこ]の/iu

/**
 * "粉板" is the "黑漆粉板", and "the old furnished flat" the "furnished flat", unless there are several. Where shots tell of the "barn" as
 * well, the "new barn" is another one.
 */
function findByEnding(
  assets: readonly GeneratedScriptAsset[],
  name: string,
  unused: readonly GeneratedScriptAsset[],
): GeneratedScriptAsset | undefined {
  const wanted = normalizeMentionText(name.trim().replace(DETERMINER, ''))
  const endsWith = (text: string, ending: string) =>
    text === ending ||
    (ending.length > 1 && text.endsWith(ending) && !/\p{Script=Latin}{2}/u.test(text.slice(-ending.length - 1).slice(0, 2)))
  const fitting = assets.filter((asset) =>
    listAssetNames(asset)
      .map(normalizeMentionText)
      .some((other) => other !== '' && (endsWith(other, wanted) || (unused.includes(asset) && endsWith(wanted, other)))),
  )
  return fitting.length === 1 ? fitting[0] : undefined
}

/** The "new barn interior" is sooner the "new barn inside" than the "store". */
function keepMostAlike(assets: readonly GeneratedScriptAsset[], name: string): GeneratedScriptAsset[] {
  const alike = assets.map((asset) => countAlike(...[asset.name, name].map((text) => Array.from(normalizeMentionText(text)))))
  return assets.filter((_, position) => alike[position] === Math.max(...alike))
}

/** How many letters two names have in common at their beginnings and their ends. */
function countAlike(one: readonly string[] = [], other: readonly string[] = []): number {
  const countFrom = (first: readonly string[], second: readonly string[]) => {
    const end = first.findIndex((letter, position) => letter !== second[position])
    return end < 0 ? first.length : end
  }
  return countFrom(one, other) + countFrom(one.toReversed(), other.toReversed())
}

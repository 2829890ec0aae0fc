import type { GeneratedScriptAsset } from '../../production/generated-script'
import { escapePattern } from '../../prompts/prompt-text'
import { isCapitalisedWord } from '../../prompts/mentions/asset-name-search'
import { toText, toTexts } from '../../record-reading'

/**
 * What texts call the asset, other names apart. The model capitalises names that are ordinary words, and shots write them small:
 * "lantern", "kitchen", "fisherman". Only people have such a word as a name of their own, like Dawn.
 */
export function listOwnNames(asset: GeneratedScriptAsset): readonly string[] {
  const known = ownNames.get(asset) ?? readOwnNames(asset)
  ownNames.set(asset, known)
  return known
}

/** Every text of a script is searched for them. */
const ownNames = new WeakMap<GeneratedScriptAsset, readonly string[]>()

function readOwnNames(asset: GeneratedScriptAsset): string[] {
  return [asset.name, asset.proposedName ?? ''].flatMap((written) => {
    const name = written.trim()
    if (!isCapitalisedWord(name)) return [name]
    const word = name.toLowerCase()
    const isWord = asset.kind !== 'character' || RELATIVE.test(word) || isCalledByWord(asset, name, word)
    return isWord === undefined ? [name, `the ${word}`] : isWord ? [name, word] : [name]
  })
}

const RELATIVE = /^(?:grand)?(?:mother|father|mom|mum|mama|dad|papa|ma|pa|son|daughter)$|^(?:sister|brother|aunt|uncle|wife|husband)$/u
const WITH_ARTICLE = String.raw`(?<!\p{L})(?:[Tt]he|[Aa]n?|[Tt]h(?:is|at)|[Hh](?:is|er)|[Tt]heir|[Mm]y|[Oo]ur|[Yy]our)\s+(?:\p{Ll}+\s+)?`
/** Words in front of a noun. "He will" and "rows out at dawn" have none. */
const ADJECTIVES = String.raw`(?:(?!(?:[Hh]e|[Ss]he|[Ii]t|[Tt]hey|who|at|by|in|on|of|to|with|from|for|until|before|after)\s)[\p{L}-]+,?\s+){0,4}`

/** A description opens with what somebody is: "An old fisherman". Otherwise the story shows it, if it names them. */
function isCalledByWord({ sourceEvidence, ...asset }: GeneratedScriptAsset, name: string, word: string): boolean | undefined {
  const [ownName, noun] = [name, word].map((text) => `${escapePattern(text)}(?!\\p{L})`)
  const opening = new RegExp(`^\\s*${ADJECTIVES}${noun}`, 'u')
  if ([asset.summary, asset.visualDescription, asset.imagePrompt].some((text) => opening.test(toText(text)))) return true
  const story = toTexts(sourceEvidence).join('\n')
  const withoutArticle = `(?<!${WITH_ARTICLE})(?:(?<=\\p{Ll},?\\s)${ownName}|(?<!\\p{L})${ownName}(?=(?:['’]s)?\\s\\p{Ll}))`
  if (new RegExp(withoutArticle, 'u').test(story)) return false
  return new RegExp(`${WITH_ARTICLE}(?:${ownName}|${noun})`, 'u').test(story) || undefined
}

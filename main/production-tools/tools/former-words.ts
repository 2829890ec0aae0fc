import { listWorldEntities } from '#schema/canvas/world-assets/canonical-data'
import { holdsAssetName } from '#schema/prompts/mentions/asset-name-search'
import { toText } from '#schema/record-reading'
import { type CharacterRecord, type SceneRecord, WORLD_ASSET_KINDS } from '#schema/records/world'
import type { LocalStore } from '../../store'
import { followChange } from '../canvas/follow-change'
import { openStoryboardRows } from '../canvas/written-shot'
import { listWorldEpisodes, nameThem, requireWorld } from '../lookups'
import { openWithoutOthers } from './new-names'

type Asset = CharacterRecord | SceneRecord

/** A word that so many texts of other things have tells nothing of this one. */
const WIDESPREAD = 3

/** A prompt is written once, and tells a red lantern for as long as nobody writes it anew. Only its reader knows whether it means this one. */
export function warnOfFormerWords(
  store: LocalStore,
  asset: Asset,
  [former, present]: readonly [string, string],
  lookOf: (asset: Asset) => string,
): string | undefined {
  const { id, name, worldId } = asset
  const withoutOthers = openWithoutOthers(store, asset)
  const shots = listWorldEpisodes(store, worldId).flatMap((episode) => {
    const findRow = followChange(() => openStoryboardRows(store, episode))
    return store.production.listShots(episode.id).map(({ id: shotId, prompt }) => ({
      shotId,
      text: `${prompt}\n${toText(findRow?.(shotId)?.shot.visualDescription)}`,
    }))
  })
  const bundle = requireWorld(store, worldId)
  const others = WORLD_ASSET_KINDS.flatMap((kind) => listWorldEntities(bundle, kind)).filter((other) => other.id !== id)
  const showsIt = ({ text }: { text: string }) => holdsAssetName(text, name)
  const beside = [...others.map(lookOf), ...shots.flatMap((shot) => (showsIt(shot) ? [] : shot.text))]
  const isCommon = (word: string) => beside.filter((text) => holdsAssetName(text, word)).length >= WIDESPREAD
  const findWords = openFormerWords(name, former, present)
  const older = shots.filter(showsIt).flatMap(({ shotId, text }) => {
    const shown = others.filter((other) => holdsAssetName(text, other.name))
    const isOfOther = (word: string) => shown.some((other) => holdsAssetName(lookOf(other), word))
    const words = findWords(withoutOthers(text)).filter((word) => !isCommon(word) && !isOfOther(word))
    return words.length > 0 ? { shotId, words } : []
  })
  if (older.length === 0) return undefined
  const words = [...new Set(older.flatMap((shot) => shot.words))].map((word) => `"${word}"`)
  return `These shots with ${name} still say ${nameThem(words)}: ${nameThem(older.map(({ shotId }) => shotId))}. Where they mean its former look, correct rows and prompt with update_shot.`
}

/** Finds what a text says of a look that the present one no longer has. */
export function openFormerWords(name: string, former: string, present: string): (text: string) => string[] {
  const known = new Set([...listWords(present), ...listWords(name)])
  const lostWords = [...listWords(former)].filter((word) => !known.has(word))
  const [wasSaid, isSaid] = [former, present].map((look) => openUnspaced(look, name))
  return (text) => {
    const said = listWords(text)
    const unspaced = listUnspaced(text).flatMap((words) => findLongest(words, (phrase) => wasSaid!(phrase) && !isSaid!(phrase)))
    return [...lostWords.filter((word) => said.has(word)), ...new Set(unspaced)]
  }
}

/** Chinese and Japanese write no blanks, and shorten: "红裙" is a red dress, and "红灯笼" a lantern that is told of as red. */
function openUnspaced(look: string, name: string): (phrase: string) => boolean {
  const clauses = look.split(/\p{P}+/u).map((clause) => clause + name)
  const holds = (clause: string, phrase: string) => {
    let at = -1
    return Array.from(phrase).every((sign) => (at = clause.indexOf(sign, at + 1)) >= 0)
  }
  return (phrase) => clauses.some((clause) => holds(clause, phrase))
}

const segmenter = new Intl.Segmenter('ja', { granularity: 'word' })

/** The words that stand together, without those of mere grammar. */
function listUnspaced(text: string): string[][] {
  const grammar = /\p{Script=Hiragana}/u.test(text) ? /^\p{Script=Hiragana}+$/u : GRAMMAR
  const runs: string[][] = [[]]
  for (const { segment } of segmenter.segment(text)) {
    if (/\p{Script=Han}/u.test(segment) && !grammar.test(segment)) runs.at(-1)!.push(segment)
    else runs.push([])
  }
  return runs
}

/** Of each place the longest phrase that is looked for. A single sign tells nothing. */
function findLongest(words: readonly string[], isWanted: (phrase: string) => boolean): string[] {
  const found: string[] = []
  for (let start = 0; start < words.length; start += 1) {
    const ends = words.map((_word, at) => at + 1).filter((end) => end > start)
    const end = ends.findLast((last) => last - start <= MOST_WORDS && isPhrase(words.slice(start, last).join('')))
    if (end === undefined) continue
    found.push(words.slice(start, end).join(''))
    start = end - 1
  }
  return found

  function isPhrase(phrase: string) {
    return phrase.length > 1 && !COUNTED.test(phrase) && isWanted(phrase)
  }
}

const MOST_WORDS = 6
/** Numbers, and what stands for an article. */
const COUNTED = /^(?:[一二两三四五六七八九十百]+|一.|.一)$/u

/** Chinese signs and English words that tell of no look. */
const GRAMMAR = /^[的地得了着过在是有和与把被从向对也很他她它我你这那上下里中]$/u
const GRAMMATICAL = new Set(
  [
    'the an and or but nor so of in on at to from with without by for as is are was were be been being has have had do does did not no very',
    'his her hers him its it he she they them their who whose which what that this these those there here then than such all any each some',
    'into onto over under out up off down beside between behind above below along around through across near against before after while',
    'one two three something someone like',
  ].flatMap((words) => words.split(' ')),
)

const WORD = /\p{Script=Katakana}[\p{Script=Katakana}ー]+|(?:(?!\p{Script=Hiragana}|\p{Script=Katakana}|\p{Script=Han})[\p{L}\p{N}]){2,}/gu

const listWords = (text: string) => new Set((text.toLowerCase().match(WORD) ?? []).filter((word) => !GRAMMATICAL.has(word)))

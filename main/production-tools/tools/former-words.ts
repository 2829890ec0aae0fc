import { listWorldEntities } from '#schema/canvas/world-assets/canonical-data'
import { splitFormName } from '#schema/entity-names'
import { expandGeneratedScriptGenerationUnit } from '#schema/production/shots/editorial-shots'
import type { ShotRecord } from '#schema/production/shots/shot'
import { maskQuotedDialogue } from '#schema/production/voices/dialogue'
import { findNonOverlappingAssetNames, holdsAssetName, segmentWords } from '#schema/prompts/mentions/asset-name-search'
import { toText } from '#schema/record-reading'
import { type CharacterRecord, type SceneRecord, WORLD_ASSET_KINDS } from '#schema/records/world'
import { listMentionableNames } from '#schema/scripts/mentions/mention-candidates'
import type { LocalStore } from '../../store'
import { followChange } from '../canvas/follow-change'
import type { RowEdits } from '../canvas/shot-rows'
import { findStoryboardRow, openStoryboardRows } from '../canvas/written-shot'
import { listWorldEpisodes, nameThem, requireWorld } from '../lookups'
import { normalizeShotPolicy } from '../generation/shot-policy'
import { openWithoutOthers } from './new-names'

type Asset = CharacterRecord | SceneRecord

/** A word that so many texts of other things have tells nothing of this one. */
const WIDESPREAD = 2

/** A prompt is written once, and tells a red lantern for as long as nobody writes it anew. Only its reader knows whether it means this one. */
export function warnOfFormerWords(
  store: LocalStore,
  asset: Asset,
  [former, present]: readonly [string, string],
  { lookOf, areClipsDue }: { lookOf: (asset: Asset) => string; areClipsDue: boolean },
): string | undefined {
  const { id, name, worldId } = asset
  const shots = listShotTexts(store, worldId)
  const bundle = requireWorld(store, worldId)
  // Somebody's glasses may be a thing of their own, too.
  const ownIds = [id, ...bundle.props.filter((thing) => holdsAssetName(former, thing.name)).map((thing) => thing.id)]
  const withoutOthers = openWithoutOthers(store, asset, ownIds)
  const others = WORLD_ASSET_KINDS.flatMap((kind) => listWorldEntities(bundle, kind)).filter((other) => !ownIds.includes(other.id))
  const showsIt = ({ text }: { text: string }) => holdsAssetName(text, name)
  const beside = [...others.map(lookOf), ...shots.flatMap((shot) => (showsIt(shot) ? [] : shot.text))]
  const isCommon = (word: string) => beside.filter((text) => holdsAssetName(text, word)).length >= WIDESPREAD
  const findWords = openFormerWords(name, former, present)
  const showing = shots.filter(showsIt)
  const older = showing.flatMap(({ shotId, text }) => {
    const shown = others.filter((other) => holdsAssetName(text, other.name))
    const isOfOther = (word: string) => shown.some((other) => holdsAssetName(lookOf(other), word))
    const words = findWords(withoutOthers(text)).filter((word) => !isCommon(word) && !isOfOther(word))
    return words.length > 0 ? { shotId, words } : []
  })
  if (older.length === 0) {
    const isLeftOut = areClipsDue && showing.length > 0 && findWords(former).length > 0
    return isLeftOut ? `Rows with ${name} may tell of the former look in other words: read them before you make their clips.` : undefined
  }
  const words = [...new Set(older.flatMap((shot) => shot.words))].map((word) => `"${word}"`)
  return `These shots with ${name} still say ${nameThem(words)}: ${nameThem(older.map(({ shotId }) => shotId))}. Where they mean its former look, correct rows and prompt with update_shot. Others may tell of it in other words.`
}

/** The storyboard goes on asking for what its shots name, and no clip can be made that mentions it. */
export function warnOfDeletedNames(store: LocalStore, worldId: string, names: readonly string[]): string | undefined {
  const naming = listShotTexts(store, worldId).filter(({ text }) => names.some((name) => holdsAssetName(text, name)))
  if (naming.length === 0) return undefined
  return `These shots still name ${nameThem(names)}: ${nameThem(naming.map(({ shotId }) => shotId))}. Take that out of their rows and prompts with update_shot.`
}

/** A boy who becomes a girl still has a basket in "his" arms. Only a reader finds all words that tell it. */
export function warnOfFormerGender(store: LocalStore, before: Asset, changed: Asset): string | undefined {
  if (!('dna' in before && 'dna' in changed) || !before.gender || !changed.gender || before.gender === changed.gender) return undefined
  const { id, name, worldId } = changed
  const bundle = requireWorld(store, worldId)
  const shots = listWorldEpisodes(store, worldId).flatMap((episode) => store.production.listShots(episode.id))
  const showing = shots.filter((shot) => normalizeShotPolicy(shot, bundle).characterIds.includes(id)).map((shot) => shot.id)
  if (showing.length === 0) return undefined
  const word = { male: 'his', female: 'her' }[before.gender]
  return `These shots with ${name} may still tell of somebody ${before.gender}, as in "${word}": ${nameThem(showing)}. Correct that in their rows and prompts with update_shot before you order clips.`
}

/**
 * What a prompt still tells of things that an agent has just taken out of the rows. It is composed from what the storyboard has planned as well,
 * such as how each row begins and ends, and no table shows that.
 */
export function warnOfPlannedThings(store: LocalStore, { id, episodeId, prompt }: ShotRecord, formerRows: RowEdits): string | undefined {
  const episode = store.production.getEpisode(episodeId)?.episode
  const { script, shot } = (episode && findStoryboardRow(store, episode, id)) ?? {}
  if (!script || !shot) return undefined
  const [former, present] = [
    Object.values(formerRows).flatMap((row) => [row?.frame, row?.light, row?.sound]),
    expandGeneratedScriptGenerationUnit(shot).flatMap((row) => [row.visualDescription, row.lightingMood, row.soundEffect]),
  ].map((texts) => texts.join('\n'))
  const told = maskQuotedDialogue(prompt)
  const words = script.props.flatMap((thing) => {
    const names = listMentionableNames(thing)
    const isIn = (text = '') => names.some((name) => holdsAssetName(text, name))
    return isIn(former) && !isIn(present) ? findNonOverlappingAssetNames(told, names).map(({ label }) => `"${label}"`) : []
  })
  if (words.length === 0) return undefined
  return `The prompt still says ${nameThem([...new Set(words)])}, which its rows no longer do: the storyboard has planned that. If it isn't to be seen, pass the prompt without it.`
}

/** What each shot shows, in the words of its row and its prompt. */
function listShotTexts(store: LocalStore, worldId: string): { shotId: string; text: string }[] {
  return listWorldEpisodes(store, worldId).flatMap((episode) => {
    const findRow = followChange(() => openStoryboardRows(store, episode))
    return store.production.listShots(episode.id).map(({ id: shotId, prompt }) => ({
      shotId,
      text: maskQuotedDialogue(`${prompt}\n${toText(findRow?.(shotId)?.shot.visualDescription)}`),
    }))
  })
}

/** Ann (yellow coat) may wear a blue one since. */
export function warnOfFormerName(name: string, [former, present]: readonly [string, string]): string | undefined {
  const words = openFormerWords('', former, present)(splitFormName(name)?.form ?? '')
  return words.length > 0 ? `Its name still says "${words.join(' ')}". If that misleads, give it another one.` : undefined
}

/** Finds what a text says of a look that the present one no longer has. */
export function openFormerWords(name: string, former: string, present: string): (text: string) => string[] {
  const [wasSaid, isSaid] = [former, present].map((look) => openLook(look, name))
  const isFormer = (phrase: string) => wasSaid!(phrase) && !isSaid!(phrase)
  const known = new Set(listSigns(`${former}\n${name}`))
  const isKnown = (word: string) => listSigns(word).every((sign) => known.has(sign))
  const things = listThingsInHiragana(former)
  const tells = (phrase: string) => tellsLook(phrase) || things.some((thing) => phrase.endsWith(thing))
  return (text) => [
    ...new Set(listRuns(text, isKnown, things).flatMap((run) => findLongest(run, (phrase) => tells(phrase) && isFormer(phrase)))),
  ]
}

/** Hiragana is mostly grammar, but what something is told of at the end of a clause is a thing: "黒く長いあごひげ", "紺のもんぺ". */
const listThingsInHiragana = (look: string): string[] =>
  look.split(/\p{P}+/u).flatMap((clause) => {
    const { segment: last = '' } = segmentWords(clause).at(-1) ?? {}
    const isToldOf = /[のいたなる]$/u.test(clause.slice(0, -last.length))
    return isToldOf && /^\p{Script=Hiragana}{3,}$/u.test(last) ? last : []
  })

/** Shots shorten: "红裙" is a red dress, "pink dress" one of pink cotton, and "red lantern" a lantern that is told of as red. */
function openLook(look: string, name: string): (phrase: string) => boolean {
  const ownName = listSigns(name)
  const clauses = [...look.split(/\p{P}+/u).map(listSigns), ownName]
  const holds = (clause: readonly string[], signs: readonly string[]) => {
    let at = -1
    return signs.every((sign) => (at = clause.indexOf(sign, at + 1)) >= 0)
  }
  const endsName = (signs: readonly string[]) => signs.length > 0 && signs.every((sign, at) => ownName.at(at - signs.length) === sign)
  return (phrase) => {
    const signs = listSigns(phrase)
    const ends = signs.flatMap((_sign, at) => (at > 0 && signs[at - 1] !== 'の' && endsName(signs.slice(at)) ? at : []))
    return clauses.some((clause) => [signs.length, ...ends].some((end) => holds(clause, signs.slice(0, end))))
  }
}

interface Run {
  text: string
  /** Where its words begin and end. */
  words: { start: number; end: number }[]
}

/** "紺の浴衣" */
const JOINS = new Set([' ', 'の'])

/** The words that stand together, of those that are looked for and aren't mere grammar. */
function listRuns(told: string, isWanted: (word: string) => boolean, things: readonly string[]): Run[] {
  const text = told.replace(/[@＠]/gu, '')
  const isGrammar = /\p{Script=Hiragana}/u.test(text)
    ? (word: string) => /^\p{Script=Hiragana}+$/u.test(word)
    : (word: string) => GRAMMAR.test(word)
  const runs: Run[] = [{ text, words: [] }]
  for (const { segment, index: start, isWordLike } of segmentWords(text)) {
    const isMereGrammar = !things.includes(segment) && (isGrammar(segment) || GRAMMATICAL.has(segment.toLowerCase()))
    if (isWordLike && !isMereGrammar && isWanted(segment)) runs.at(-1)!.words.push({ start, end: start + segment.length })
    else if (!JOINS.has(segment)) runs.push({ text, words: [] })
  }
  return runs
}

/** Of each place the longest phrase that is looked for. */
function findLongest({ text, words }: Run, isWanted: (phrase: string) => boolean): string[] {
  const found: string[] = []
  for (let at = 0; at < words.length; at += 1) {
    const phrases = words.slice(at, at + MOST_WORDS).map(({ end }) => text.slice(words[at]!.start, end))
    const last = phrases.findLastIndex(isWanted)
    if (last < 0) continue
    found.push(phrases[last]!)
    at += last
  }
  return found
}

const MOST_WORDS = 6

/** A single sign, such as that of "小さな", tells of anything, and so does a single word between blanks. */
const tellsLook = (phrase: string) =>
  listSigns(phrase).filter((sign) => !/\p{Script=Hiragana}/u.test(sign)).length > 1 && !COUNTED.test(phrase)

/** Numbers, and what stands for an article. */
const COUNTED = /^(?:[一二两三四五六七八九十百]+|一.|.一)$/u

/** Chinese signs and English words that tell of no look, nor does one other sign with an ending, such as 只有 or 沿着. */
const GRAMMAR = /^(?:[的地得了着过在是有和与把被从向对也很他她它我你这那上下里中]|.[了着过有上下里中])$/u
const GRAMMATICAL = new Set(
  [
    'a the an and or but nor so of in on at to from with without by for as is are was were be been being has have had do does did not no very',
    'his her hers him its it he she they them their who whose which what that this these those there here then than such all any each some',
    'into onto over under out up off down beside between behind above below along around through across near against before after while',
    'one two three something someone like',
  ].flatMap((words) => words.split(' ')),
)

/** Each character of those scripts that write no blanks, else each word. */
const SIGN =
  /\p{Script=Katakana}[\p{Script=Katakana}ー]*|\p{Script=Hiragana}|\p{Script=Han}|(?:(?!\p{Script=Katakana}|\p{Script=Hiragana}|\p{Script=Han})[\p{L}\p{N}])+/gu
const listSigns = (text: string): string[] => text.toLowerCase().match(SIGN) ?? []

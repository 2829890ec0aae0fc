import { listWorldEntities } from '#schema/canvas/world-assets/canonical-data'
import { readOwnPrompt } from '#schema/canvas/script-linked-prompt'
import { splitFormName } from '#schema/entity-names'
import type { ShotRecord } from '#schema/production/shots/shot'
import { isNarrationLabel, maskQuotedDialogue } from '#schema/production/voices/dialogue'
import { findNonOverlappingAssetNames, isSingleCharacter, listWords, segmentWords } from '#schema/prompts/mentions/asset-name-search'
import { withoutLine } from '#schema/prompts/told-lines'
import { type CharacterRecord, type SceneRecord, WORLD_ASSET_KINDS } from '#schema/records/world'
import { listNamedAfter } from '#schema/scripts/assets/character-forms'
import { isCertainNameOfThing, isProperName, isTellingName } from '#schema/scripts/mentions/mention-candidates'
import { saysName } from '#schema/scripts/shots/former-names'
import { renameInStory } from '#schema/scripts/shots/renamed-story'
import { isSameButForArticles } from '#schema/scripts/shots/renamed-asset-articles'
import { replaceNames } from '#schema/scripts/shots/renamed-asset-search'
import { readAssetTexts } from '#schema/worlds/image-version-texts'
import type { LocalStore } from '../../store'
import { listStoryboardNames, planNamesInStories, renameWordsInShots } from '../canvas/film-stories'
import { followChange } from '../canvas/follow-change'
import { findClipData } from '../canvas/video-target'
import { openStoryboardRows } from '../canvas/written-shot'
import { normalizeShotPolicy } from '../generation/shot-policy'
import { listWorldEpisodes, nameThem, requireWorld } from '../lookups'

type Asset = CharacterRecord | SceneRecord

const tellToRewrite = ({ isTaken }: { isTaken: boolean }) =>
  `${isTaken ? 'It has the new name in other places already' : "The former names couldn't be brought back"}. To change it all the same, give its new storyText to sync_episode_to_canvas.`

/** Where a new name is told already, and where the former one still stands. An agent would rewrite the shots, and leave out the story. */
export function tellOfNewName(store: LocalStore, before: Asset, changed: Asset, isStoryTold: boolean): string | undefined {
  const [{ name: former }, { name, worldId }] = [before, changed]
  if (former === name) return undefined
  if (isSingleCharacter(former)) return tellOfFormerCharacter(store, before, name)
  const newNames = { [former]: name }
  const names = listNames(store, before)
  const isOtherWord = !isSameButForArticles(former, name)
  const saysFormer = (text: string) =>
    renameInStory(text, newNames, names) !== text || (isOtherWord && stillSays(before, text, former, names))
  const shots = listShotsOfWorld(store, worldId)
  const isShown = shots.some((shot) => findNonOverlappingAssetNames(textOf(shot), names).some(({ label }) => label === name))
  // Prompts go on telling of the narration, or that there is none.
  const older = isNarrationLabel(former) ? [] : shots.filter((shot) => saysFormer(textOf(shot)))
  // A storyboard's prompts have the new name. What somebody has written for a clip alone stays as it is.
  const isInOwnWords = (shot: ShownShot) => [shot.frame ?? '', withoutLine(shot)].some((text) => saysFormer(maskQuotedDialogue(text)))
  const spokenIn = older.filter((shot) => !isInOwnWords(shot)).map(({ id }) => id)
  const keptIn = older.filter(isInOwnWords).map(({ id }) => id)
  const ownWordsIn = keptIn.filter((shotId) => followChange(() => readOwnPrompt(findClipData(store, { shotId }))))
  const rowsIn = keptIn.filter((shotId) => !ownWordsIn.includes(shotId))
  const story = isStoryTold ? undefined : followChange(() => planNamesInStories(store, worldId, newNames, names, 'dna' in before))
  const isSaidOf = (other: Asset) =>
    other.id !== before.id && Object.values(readAssetTexts(other)).some((text) => typeof text === 'string' && saysFormer(text))
  // Things and places may share their names with what they are, such as "lamp", but 霧沢の駅 is that one.
  const describing = 'dna' in before || isTellingName(former) ? listAssets(store, before).filter(isSaidOf) : []
  const next = story?.formerNames
    ? `To change it, too, make this call again with inStory ${JSON.stringify(newNames)}.`
    : story && tellToRewrite(story)
  const namedAfter = listNamedAfter([], { former: name, name: former }, listAssets(store, changed)).map(({ asset }) => asset.name)
  const told = [
    isShown && `The shots, their prompts and the storyboard say ${name} now.`,
    namedAfter.length > 0 && `The new name is also in ${nameThem(namedAfter)}.`,
    ownWordsIn.length > 0 && `Clips with prompts of their own still say ${former}: ${nameThem(ownWordsIn)}.`,
    rowsIn.length > 0 &&
      `These shots still say ${former}: ${nameThem(rowsIn)}. Where they mean ${name}, correct rows and prompt with update_shot.`,
    spokenIn.length > 0 && `Somebody still says "${former}" in ${nameThem(spokenIn)}.`,
    describing.length > 0 && `The World's texts on ${nameThem(describing.map((other) => other.name))} still say ${former}.`,
    story?.isSaid && `The story on the canvas still says ${former}. ${next}`,
  ]
  return told.filter(Boolean).join(' ') || undefined
}

/** Shots may keep what else the story calls somebody, such as "Sam" for Old Sam, and those who call him by it do. */
export function tellOfOtherNames(
  store: LocalStore,
  before: Asset,
  changed: Asset,
  inStory: Readonly<Record<string, string>> = {},
): string | undefined {
  const known = [...listNames(store, before), ...Object.entries(inStory).flat()]
  const inCall = Object.keys(inStory).filter((word) => word !== inStory[word] && (word !== before.name || word === changed.name))
  const words = new Set([...inCall, ...listOtherNames(store, before, changed)])
  const shots = listShotsOfWorld(store, before.worldId)
  const told = [...words].flatMap((word) => {
    const saying = shots.filter((shot) => !isSingleCharacter(word) && stillSays(before, textOf(shot), word, known))
    return saying.length > 0 ? `"${word}" is still said in ${nameThem(saying.map(({ id }) => id))}.` : []
  })
  return told.join(' ') || undefined
}

/** Those that a new name leaves behind: "Abel" for Abel Crane, but neither "her father", "the house", nor what the new one has, too. */
function listOtherNames(store: LocalStore, before: Asset, { id, name }: Asset): string[] {
  if (before.name === name) return []
  const [former, present] = [before.name, name].map(listWords)
  const known = followChange(() => listStoryboardNames(store, before.worldId)) ?? []
  return known.flatMap((other) => {
    const words = listWords(other.name)
    const isOfFormer = words.some((word) => former!.includes(word) && !present!.includes(word))
    // Elias Finch is still Mr. Finch.
    const isOther = isProperName(other.name) && !words.some((word) => present!.includes(word))
    const isLeft = (isOfFormer || isOther) && !isSameButForArticles(other.name, before.name) && !other.name.includes(name)
    const isCertain = 'dna' in before ? isNameOfPerson(other.name, before.name) : isCertainNameOfThing(other.name)
    return other.id === id && isLeft && isCertain ? other.name : []
  })
}

/** 沈先生 is 沈明远, but 先生 may be anybody, also where the story has a 陆先生: it is a word, and 陆 is none. */
const isNameOfPerson = (name: string, ownName: string): boolean =>
  isProperName(name) || segmentWords(ownName).some(({ segment }) => /^\p{Script=Han}$/u.test(segment) && name.includes(segment))

/** 陈伯母 isn't 陈伯, but 马灯光 is the light of the 马灯. A new name leaves both as they are. */
const stillSays = (before: Asset, text: string, word: string, names: readonly string[]): boolean =>
  'dna' in before ? saysName(text, word, names) : findNonOverlappingAssetNames(text, [word, ...names]).some(({ label }) => label === word)

interface ShownShot extends ShotRecord {
  /** What the storyboard shows of it. */
  frame: string | undefined
}

const listShotsOfWorld = (store: LocalStore, worldId: string): ShownShot[] =>
  listWorldEpisodes(store, worldId).flatMap((episode) => {
    const findRow = followChange(() => openStoryboardRows(store, episode))
    return store.production.listShots(episode.id).map((shot) => ({ ...shot, frame: findRow?.(shot.id)?.shot.visualDescription }))
  })
const textOf = ({ frame, prompt, dialogue }: ShownShot) => [frame, prompt, dialogue].join('\n')

/** A single character, such as 光, is renamed only where it is surely a name. What it is elsewhere, only its reader knows. */
function tellOfFormerCharacter(store: LocalStore, before: Asset, name: string): string {
  const { id, name: former, worldId } = before
  const names = listNames(store, before)
  const bundle = requireWorld(store, worldId)
  const older = listShotsOfWorld(store, worldId).flatMap((shot) => {
    const { characterIds, propIds, sceneId } = normalizeShotPolicy(shot, bundle)
    return [...characterIds, ...propIds, sceneId].includes(id) && saysName(textOf(shot), former, names) ? shot.id : []
  })
  const told = `Shots list and mention ${name} now, also in front of lines.`
  if (older.length === 0) return told
  return `${told} These still say ${former} elsewhere, which may be an ordinary word there: ${nameThem(older)}. Where it means ${name}, correct rows and prompt with update_shot.`
}

/**
 * Those that the shots may follow beside the names: one call takes them back in both, and must not change what the story has said all along.
 */
function listWordsToFollow(
  names: readonly string[],
  inStory: Readonly<Record<string, string>>,
  story: { isSaid: boolean; formerNames?: Readonly<Record<string, string>> | undefined },
  isSaid: (word: string) => boolean,
): Record<string, string> {
  const isTakenBack = (word: string, next: string) => !story.isSaid || !story.formerNames || story.formerNames[next] === word
  const isSafe = ([word, next]: [string, string]) => !names.includes(word) && (isSaid(word) ? isTakenBack(word, next) : !isSaid(next))
  return Object.fromEntries(Object.entries(inStory).filter(isSafe))
}

/** Answers what takes it back, or why the story stays as it is. 平太の家 isn't 平太, and becomes 勘助の家 there with him. */
export function renameInStories(
  store: LocalStore,
  before: Asset,
  changed: Asset,
  inStory: Readonly<Record<string, string>>,
): { replaced?: { inStory: object } | undefined; warning?: string } {
  const words = Object.keys(inStory)
  const said = words.join(', ')
  const renamed = followChange(() => {
    const names = listNames(store, before)
    const plan = (newNames: Readonly<Record<string, string>>) => planNamesInStories(store, before.worldId, newNames, names, 'dna' in before)
    const isSaid = (word: string) => plan({ [word]: '' }).isSaid
    const hasOwnName = before.name !== changed.name && renameInStory(before.name, inStory, words) === changed.name
    const newNames = { ...inStory, ...(hasOwnName && { [before.name]: changed.name }) }
    const story = plan(Object.fromEntries(Object.entries(newNames).filter(([former]) => isSaid(former))))
    const inShots = renameWordsInShots(store, changed, listWordsToFollow([before.name, changed.name], inStory, story, isSaid))
    const longer = names.filter((name) => words.some((word) => name !== word && name.includes(word)) && isSaid(name))
    const replaced = inShots && { inStory: inShots }
    if (!story.isSaid && longer.length > 0)
      return { replaced, warning: `The story on the canvas says ${said} only within ${nameThem(longer)}.` }
    if (!story.isSaid) return { replaced, warning: `The story on the canvas stays as it is: nobody there is surely called ${said}.` }
    if (!story.formerNames) return { replaced, warning: `The story on the canvas still says ${said}. ${tellToRewrite(story)}` }
    story.apply()
    return { replaced: { inStory: { ...story.formerNames, ...inShots } } }
  })
  return renamed ?? { warning: `The story on the canvas could not be changed, and still says ${said}.` }
}

/**
 * What tells of a person and their other looks calls them by their new name, too, unless the same change has written it. `before` is what it told,
 * as the new name leaves it: whoever takes the name back gets the rest by that.
 */
export function renameInOwnTexts(store: LocalStore, before: Asset, changed: Asset): { before: Asset; changed: Asset } {
  const [{ name: former }, { name, worldId }] = [before, changed]
  if (former === name || !('dna' in before && 'dna' in changed)) return { before, changed }
  const names = listNames(store, before)
  const listRenamed = (character: CharacterRecord) =>
    Object.entries(readAssetTexts(character)).flatMap(([field, text]): [string, string][] => {
      const renamed = typeof text === 'string' ? renameInStory(text, { [former]: name }, names) : text
      return typeof renamed === 'string' && renamed !== text && renameInStory(renamed, { [name]: former }, names) === text
        ? [[field, renamed]]
        : []
    })
  // Past the choice of a voice, which a name doesn't change.
  const retell = (character: CharacterRecord, texts: [string, string][]) =>
    texts.length > 0
      ? store.repositories.worlds.updateCharacter(character.id, { dna: { ...character.dna, ...Object.fromEntries(texts) } })
      : character
  for (const look of requireWorld(store, worldId).characters) {
    if (look.id !== changed.id && splitFormName(look.name)?.person === name) retell(look, listRenamed(look))
  }
  const texts = listRenamed(before).filter(([field]) => changed.dna[field] === before.dna[field])
  return { before: { ...before, dna: { ...before.dna, ...Object.fromEntries(texts) } }, changed: retell(changed, texts) }
}

/** Reads a text without the names of all others: a brass clock tells nothing of somebody's brass buttons. */
export function openWithoutOthers(store: LocalStore, asset: Asset, ownIds: readonly string[]): (text: string) => string {
  const known = [...(followChange(() => listStoryboardNames(store, asset.worldId)) ?? []), ...listAssets(store, asset)]
  const own = known.flatMap(({ id, name }) => (ownIds.includes(id) ? name : []))
  const names = known.map(({ name }) => name)
  return (text) => {
    const others = findNonOverlappingAssetNames(text, names).filter(({ label }) => !own.includes(label))
    return replaceNames(
      text,
      others.map(({ start, end }) => ({ start, end, name: '\n' })),
    )
  }
}

/** Whether two descriptions of an asset differ only in what somebody was called before. */
export function differsOnlyInNames(store: LocalStore, before: Asset, texts: readonly [string, string]): boolean {
  const assets = listAssets(store, before)
  const present = new Map(assets.map(({ id, name }) => [id, name]))
  const names = [...present.values()]
  const former = [...(followChange(() => listStoryboardNames(store, before.worldId)) ?? []), { id: before.id, name: before.name }]
  const newNames = Object.fromEntries(former.flatMap(({ id, name }) => (names.includes(name) ? [] : [[name, present.get(id) ?? name]])))
  const [earlier, current] = texts.map((text) => renameInStory(text, newNames, names))
  return earlier === current
}

/** Whoever is called 小满妈妈 isn't 小满. */
const listNames = (store: LocalStore, before: Asset): string[] => [before.name, ...listAssets(store, before).map(({ name }) => name)]

function listAssets(store: LocalStore, { worldId }: Asset): Asset[] {
  const bundle = requireWorld(store, worldId)
  return WORLD_ASSET_KINDS.flatMap((kind) => listWorldEntities(bundle, kind))
}

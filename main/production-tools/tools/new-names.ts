import { listWorldEntities } from '#schema/canvas/world-assets/canonical-data'
import { splitFormName } from '#schema/entity-names'
import type { ShotRecord } from '#schema/production/shots/shot'
import { maskQuotedDialogue } from '#schema/production/voices/dialogue'
import { findNonOverlappingAssetNames, isSingleCharacter } from '#schema/prompts/mentions/asset-name-search'
import { withoutLine } from '#schema/prompts/told-lines'
import { type CharacterRecord, type SceneRecord, WORLD_ASSET_KINDS } from '#schema/records/world'
import { saysName } from '#schema/scripts/shots/former-names'
import { renameInStory } from '#schema/scripts/shots/renamed-asset'
import { replaceNames } from '#schema/scripts/shots/renamed-asset-search'
import { readAssetTexts } from '#schema/worlds/image-version-texts'
import type { LocalStore } from '../../store'
import { listStoryboardNames, planNamesInStories } from '../canvas/film-stories'
import { followChange } from '../canvas/follow-change'
import { openStoryboardRows } from '../canvas/written-shot'
import { normalizeShotPolicy } from '../generation/shot-policy'
import { listWorldEpisodes, nameThem, requireWorld } from '../lookups'

type Asset = CharacterRecord | SceneRecord

const REWRITE = 'It has the new name in other places already. To change it all the same, give its new storyText to sync_episode_to_canvas.'

/** Where a new name is told already, and where the former one still stands. An agent would rewrite the shots, and leave out the story. */
export function tellOfNewName(store: LocalStore, before: Asset, changed: Asset, isStoryTold: boolean): string | undefined {
  const [{ name: former }, { name, worldId }] = [before, changed]
  if (former === name) return undefined
  if (isSingleCharacter(former)) return tellOfFormerCharacter(store, before, name)
  const newNames = { [former]: name }
  const names = listNames(store, before)
  const saysFormer = (text: string) => renameInStory(text, newNames, names) !== text
  const shots = listShotsOfWorld(store, worldId)
  const isShown = shots.some((shot) => findNonOverlappingAssetNames(textOf(shot), names).some(({ label }) => label === name))
  const older = shots.filter((shot) => saysFormer(textOf(shot)))
  // A storyboard's prompts have the new name. What somebody has written for a clip alone stays as it is.
  const isInOwnWords = (shot: ShotRecord) => saysFormer(maskQuotedDialogue(withoutLine(shot)))
  const spokenIn = older.filter((shot) => !isInOwnWords(shot)).map(({ id }) => id)
  const ownWordsIn = older.filter(isInOwnWords).map(({ id }) => id)
  const story = isStoryTold ? undefined : followChange(() => planNamesInStories(store, worldId, newNames, names))
  const isSaidOf = (other: Asset) =>
    other.id !== before.id && Object.values(readAssetTexts(other)).some((text) => typeof text === 'string' && saysFormer(text))
  // Things and places share their names with what they are.
  const describing = 'dna' in before ? listAssets(store, before).filter(isSaidOf) : []
  const next = story?.mayChange ? `To change it, too, make this call again with inStory ${JSON.stringify(newNames)}.` : REWRITE
  const told = [
    isShown && `The shots, their prompts and the storyboard say ${name} now.`,
    ownWordsIn.length > 0 && `Clips with prompts of their own still say ${former}: ${nameThem(ownWordsIn)}.`,
    spokenIn.length > 0 && `Somebody still says "${former}" in ${nameThem(spokenIn)}.`,
    describing.length > 0 && `The World's texts on ${nameThem(describing.map((other) => other.name))} still say ${former}.`,
    story?.isSaid && `The story on the canvas still says ${former}. ${next}`,
  ]
  return told.filter(Boolean).join(' ') || undefined
}

/** Shots keep whatever else the story calls somebody, such as "Sam" for Old Sam. Whoever renames that as well hears where it is said. */
export function tellOfOtherNames(store: LocalStore, before: Asset, changed: Asset, inStory: Readonly<Record<string, string>>): string {
  const known = [...listNames(store, before), ...Object.entries(inStory).flat()]
  const others = Object.entries(inStory).filter(([word]) => word !== before.name || word === changed.name)
  const shots = listShotsOfWorld(store, before.worldId)
  const told = others.flatMap(([word, name]) => {
    const saying = shots.filter((shot) => renameInStory(textOf(shot), { [word]: name }, known) !== textOf(shot))
    return saying.length > 0 ? `"${word}" is still said in ${nameThem(saying.map(({ id }) => id))}.` : []
  })
  return told.join(' ')
}

const listShotsOfWorld = (store: LocalStore, worldId: string) =>
  listWorldEpisodes(store, worldId).flatMap(({ id }) => store.production.listShots(id))
const textOf = ({ prompt, dialogue }: ShotRecord) => `${prompt}\n${dialogue}`

/** A single character, such as 光, is renamed only where it is surely a name. What it is elsewhere, only its reader knows. */
function tellOfFormerCharacter(store: LocalStore, before: Asset, name: string): string {
  const { id, name: former, worldId } = before
  const names = listNames(store, before)
  const bundle = requireWorld(store, worldId)
  const older = listWorldEpisodes(store, worldId).flatMap((episode) => {
    const findRow = followChange(() => openStoryboardRows(store, episode))
    return store.production.listShots(episode.id).flatMap((shot) => {
      const { characterIds, propIds, sceneId } = normalizeShotPolicy(shot, bundle)
      const text = [findRow?.(shot.id)?.shot.visualDescription, shot.prompt, shot.dialogue].join('\n')
      return [...characterIds, ...propIds, sceneId].includes(id) && saysName(text, former, names) ? shot.id : []
    })
  })
  const told = `Shots list and mention ${name} now, also in front of lines.`
  if (older.length === 0) return told
  return `${told} These still say ${former} elsewhere, which may be an ordinary word there: ${nameThem(older)}. Where it means ${name}, correct rows and prompt with update_shot.`
}

/** Answers what takes it back, or why the story stays as it is. */
export function renameInStories(
  store: LocalStore,
  asset: Asset,
  newNames: Readonly<Record<string, string>>,
): { replaced?: { inStory: object }; warning?: string } {
  const said = Object.keys(newNames).join(', ')
  const renamed = followChange(() => {
    const story = planNamesInStories(store, asset.worldId, newNames, listNames(store, asset))
    if (!story.isSaid) return { warning: `The story on the canvas stays as it is: nobody there is surely called ${said}.` }
    if (!story.mayChange) return { warning: `The story on the canvas still says ${said}. ${REWRITE}` }
    story.apply()
    return { replaced: { inStory: story.formerNames } }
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
export function openWithoutOthers(store: LocalStore, asset: Asset): (text: string) => string {
  const known = [...(followChange(() => listStoryboardNames(store, asset.worldId)) ?? []), ...listAssets(store, asset)]
  const own = known.flatMap(({ id, name }) => (id === asset.id ? name : []))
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

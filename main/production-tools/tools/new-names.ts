import { listWorldEntities } from '#schema/canvas/world-assets/canonical-data'
import { findNonOverlappingAssetNames } from '#schema/prompts/mentions/asset-name-search'
import { type CharacterRecord, type SceneRecord, WORLD_ASSET_KINDS } from '#schema/records/world'
import { renameInStory } from '#schema/scripts/shots/renamed-asset'
import { replaceNames } from '#schema/scripts/shots/renamed-asset-search'
import { readAssetTexts } from '#schema/worlds/image-version-texts'
import type { LocalStore } from '../../store'
import { listStoryboardNames, planNamesInStories } from '../canvas/film-stories'
import { followChange } from '../canvas/follow-change'
import { listWorldEpisodes, nameThem, requireWorld } from '../lookups'

type Asset = CharacterRecord | SceneRecord

const REWRITE = 'It has the new name in other places already. To change it all the same, give its new storyText to sync_episode_to_canvas.'

/** Where a new name is told already, and where the former one still stands. An agent would rewrite the shots, and leave out the story. */
export function tellOfNewName(store: LocalStore, before: Asset, changed: Asset, isStoryTold: boolean): string | undefined {
  const [{ name: former }, { name, worldId }] = [before, changed]
  if (former === name) return undefined
  const newNames = { [former]: name }
  const names = listNames(store, before)
  const shots = listWorldEpisodes(store, worldId)
    .flatMap(({ id }) => store.production.listShots(id))
    .map(({ id, prompt, dialogue }) => ({ id, text: `${prompt}\n${dialogue}` }))
  const isShown = shots.some(({ text }) => findNonOverlappingAssetNames(text, names).some(({ label }) => label === name))
  const spokenIn = shots.filter(({ text }) => renameInStory(text, newNames, names) !== text).map(({ id }) => id)
  const story = isStoryTold ? undefined : followChange(() => planNamesInStories(store, worldId, newNames, names))
  const isSaidOf = (other: Asset) =>
    other.id !== before.id &&
    Object.values(readAssetTexts(other)).some((text) => typeof text === 'string' && renameInStory(text, newNames, names) !== text)
  // Things and places share their names with what they are.
  const describing = 'dna' in before ? listAssets(store, before).filter(isSaidOf) : []
  const next = story?.mayChange ? `To change it, too, make this call again with inStory ${JSON.stringify(newNames)}.` : REWRITE
  const told = [
    isShown && `The shots, their prompts and the storyboard say ${name} now.`,
    spokenIn.length > 0 && `Somebody still says "${former}" in ${nameThem(spokenIn)}.`,
    describing.length > 0 && `The World still says ${former} of ${nameThem(describing.map((other) => other.name))}.`,
    story?.isSaid && `The story on the canvas still says ${former}. ${next}`,
  ]
  return told.filter(Boolean).join(' ') || undefined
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
 * What tells of a person calls them by their new name, too, unless the same change has written it. `before` is what it told, as the new name leaves
 * it: whoever takes the name back gets the rest by that.
 */
export function renameInOwnTexts(store: LocalStore, before: Asset, changed: Asset): { before: Asset; changed: Asset } {
  const [{ name: former }, { name }] = [before, changed]
  if (former === name || !('dna' in before && 'dna' in changed)) return { before, changed }
  const names = listNames(store, before)
  const renamed = Object.entries(readAssetTexts(before)).flatMap(([field, text]): [string, string][] => {
    if (typeof text !== 'string' || changed.dna[field] !== text) return []
    const anew = renameInStory(text, { [former]: name }, names)
    return anew !== text && renameInStory(anew, { [name]: former }, names) === text ? [[field, anew]] : []
  })
  if (renamed.length === 0) return { before, changed }
  const [told, dna] = [before, changed].map((character) => ({ ...character.dna, ...Object.fromEntries(renamed) }))
  // Past the choice of a voice, which a name doesn't change.
  return { before: { ...before, dna: told! }, changed: store.repositories.worlds.updateCharacter(changed.id, { dna: dna! }) }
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
      others.map(({ start, end }) => ({ start, end, name: ' ' })),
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

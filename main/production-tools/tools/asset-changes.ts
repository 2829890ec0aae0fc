import { listWorldEntities } from '#schema/canvas/world-assets/canonical-data'
import { readString, toText } from '#schema/record-reading'
import { type CharacterRecord, type SceneRecord, WORLD_ASSET_KINDS, type WorldBundle } from '#schema/records/world'
import type { LocalStore } from '../../store'
import { refreshMaterializedWorldCanvases } from '../canvas/episode-canvas'
import { followChange } from '../canvas/follow-change'
import { listShotClips } from '../canvas/video-target'
import { normalizeShotPolicy } from '../generation/shot-policy'
import { listWorldEpisodes, requireWorld } from '../lookups'
import { replacedFields } from '../replaced-fields'

type Asset = CharacterRecord | SceneRecord

const MOST_LISTED = 50

/** What a tool answers that has changed a character, scene or prop. An agent would take the film for changed, too. */
export function assetChange<Changed extends Asset>(store: LocalStore, before: Asset, changed: Changed) {
  refreshMaterializedWorldCanvases(store, changed.worldId)
  const [earlier, current] = [editedTexts(before), editedTexts(changed)]
  const replaced = replacedFields(earlier, current)
  const isNewLook = lookOf(earlier) !== lookOf(current)
  return { ...changed, replaced, warning: isNewLook ? warnOfEarlierLook(store, changed.worldId, changed.id) : undefined }
}

/** Which pictures and clips of a World, or of one of its assets, were made before a change of its look. Nothing when there are none. */
export function warnOfEarlierLook(store: LocalStore, worldId: string, assetId?: string): string | undefined {
  return followChange(() => {
    const bundle = requireWorld(store, worldId)
    const assets = WORLD_ASSET_KINDS.flatMap((kind) => listWorldEntities(bundle, kind)).filter(({ id }) => id === (assetId ?? id))
    const pictured = assets.filter(({ id }) => bundle.assetImageVersions.some(({ entityId, isCurrent }) => isCurrent && entityId === id))
    const shots = listWorldEpisodes(store, worldId).flatMap(({ id }) => listShotsWithClips(store, id, bundle, assetId && assets))
    if (pictured.length === 0 && shots.length === 0) return undefined
    const next = [
      pictured.length > 0 && `make the pictures of ${list(pictured.map(({ name }) => name))} with submit_image_generation and targetAsset`,
      shots.length > 0 && `${pictured.length > 0 ? 'then ' : ''}make the clips of these shots with their shotId: ${list(shots)}`,
    ]
    return `The film still shows the earlier look. To change that, ${next.filter(Boolean).join(', ')}.`
  })
}

function listShotsWithClips(
  store: LocalStore,
  episodeId: string,
  bundle: WorldBundle,
  assets: readonly Asset[] | '' | undefined,
): string[] {
  const clips = listShotClips(store, episodeId)
  return store.production.listShots(episodeId).flatMap((shot) => {
    const { characterIds, propIds, sceneId } = normalizeShotPolicy(shot, bundle)
    const isShown = ({ id, name }: Asset) => [...characterIds, ...propIds, sceneId].includes(id) || shot.prompt.includes(`@${name}`)
    const isConcerned = clips.some(({ shotIndex }) => shotIndex === shot.index) && (!assets || assets.some(isShown))
    return isConcerned ? shot.id : []
  })
}

/** Under the names that the tools take. */
function editedTexts(asset: Asset) {
  const facts = 'dna' in asset ? asset.dna : asset.metadata
  return {
    name: asset.name,
    gender: 'dna' in asset ? asset.gender : undefined,
    description: 'dna' in asset ? toText(facts.profile) : toText(asset.description),
    visualDescription: toText(facts.visualDescription),
    imagePrompt: readString(facts, 'imagePrompt', 'sourcePrompt') ?? '',
  }
}

const lookOf = ({ imagePrompt, visualDescription, description, gender }: ReturnType<typeof editedTexts>) =>
  JSON.stringify([imagePrompt || visualDescription || description, gender])

const list = (names: readonly string[]) =>
  names.slice(0, MOST_LISTED).join(', ') + (names.length > MOST_LISTED ? ` and ${names.length - MOST_LISTED} more` : '')

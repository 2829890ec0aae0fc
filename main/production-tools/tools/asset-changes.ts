import { listWorldEntities } from '#schema/canvas/world-assets/canonical-data'
import { cleanDialogueSpeakerLabel, extractDialogueSpeakerLabels } from '#schema/production/voices/dialogue'
import type { ShotRecord } from '#schema/production/shots/shot'
import { mentionsAssetName } from '#schema/prompts/mentions/asset-name-search'
import { type JsonRecord, readString, toText } from '#schema/record-reading'
import { type CharacterRecord, type SceneRecord, WORLD_ASSET_KINDS, type WorldAssetKind } from '#schema/records/world'
import type { LocalStore } from '../../store'
import { refreshMaterializedWorldCanvases } from '../canvas/episode-canvas'
import { followChange } from '../canvas/follow-change'
import { listShotClips } from '../canvas/video-target'
import { normalizeShotPolicy } from '../generation/shot-policy'
import { listWorldEpisodes, requireWorld } from '../lookups'
import { replacedFields } from '../replaced-fields'

type Asset = CharacterRecord | SceneRecord

const MOST_LISTED = 50

/**
 * Changes a character, scene or prop for an agent, which would take the film for changed, too, if the answer didn't tell. What the user had
 * written stays in the asset's history.
 */
export function changeAsset<Changed extends Asset>(
  store: LocalStore,
  kind: WorldAssetKind,
  before: Asset,
  change: () => Changed,
  asksForVoice = false,
) {
  const changed = store.write(() => {
    const after = change()
    store.repositories.worlds.keepReplacedTexts(kind, before, after, { byAgent: true })
    return after
  })
  refreshMaterializedWorldCanvases(store, changed.worldId)
  const [earlier, current] = [editedTexts(before), editedTexts(changed)]
  const replaced = { ...replacedFields(earlier, current), ...replacedFacts(before, changed) }
  const isNewLook = lookOf(earlier) !== lookOf(current)
  const warnings = [isNewLook && warnOfEarlierLook(store, changed.worldId, changed.id), warnOfVoice(store, before, changed, asksForVoice)]
  const warning = warnings.filter(Boolean).join(' ') || undefined
  return { ...changed, earlierTexts: undefined, replaced: Object.keys(replaced).length > 0 ? replaced : undefined, warning }
}

/** Null for those that are new. Texts have names of their own. */
function replacedFacts(before: Asset, changed: Asset) {
  const [earlier, current] = [otherFacts(before), otherFacts(changed)]
  const replaced = replacedFields(earlier, current, Object.keys({ ...earlier, ...current }))
  return replaced && ('dna' in before ? { dna: replaced } : { metadata: replaced })
}

function otherFacts(asset: Asset): JsonRecord {
  const { profile: _profile, visualDescription: _look, imagePrompt: _prompt, sourcePrompt: _source, ...others } = factsOf(asset)
  return others
}

function warnOfVoice(store: LocalStore, before: Asset, changed: Asset, asksForVoice: boolean): string | undefined {
  if (!('dna' in before && 'dna' in changed)) return undefined
  if (before.voiceProfile?.sampleBlobHash === changed.voiceProfile?.sampleBlobHash)
    return asksForVoice ? tellOfSameVoice(changed) : undefined
  const names = [before.name, changed.name]
  const speaks = ({ dialogue }: ShotRecord) =>
    extractDialogueSpeakerLabels(dialogue).some((label) => names.includes(cleanDialogueSpeakerLabel(label)))
  return followChange(() => {
    const shots = listWorldEpisodes(store, changed.worldId).flatMap(({ id }) => listShotsWithClips(store, id, speaks))
    return shots.length > 0
      ? `${changed.name} has another voice now. To hear it, make the clips of these shots with their shotId: ${list(shots)}.`
      : undefined
  })
}

/** Whoever has asked for another one would take the clips for out of date, and pay for the same voice again. */
function tellOfSameVoice({ name, voiceProfile }: CharacterRecord): string {
  const reason = voiceProfile?.bindingSource === 'automatic' ? 'the studio has none that fits better' : 'the user has chosen it'
  return `${name} keeps the same voice: ${reason}. New clips would sound the same. In the World the user can choose or upload another.`
}

/** Which pictures and clips of a World, or of one of its assets, were made before a change of its look. Nothing when there are none. */
export function warnOfEarlierLook(store: LocalStore, worldId: string, assetId?: string): string | undefined {
  return followChange(() => {
    const bundle = requireWorld(store, worldId)
    const assets = WORLD_ASSET_KINDS.flatMap((kind) => listWorldEntities(bundle, kind)).filter(({ id }) => id === (assetId ?? id))
    const pictured = assets.filter(({ id }) => bundle.assetImageVersions.some(({ entityId, isCurrent }) => isCurrent && entityId === id))
    const shows = (shot: ShotRecord) => {
      const { characterIds, propIds, sceneId } = normalizeShotPolicy(shot, bundle)
      return assets.some(({ id, name }) => [...characterIds, ...propIds, sceneId].includes(id) || mentionsAssetName(shot.prompt, name))
    }
    const concerns = assetId ? shows : () => true
    const shots = listWorldEpisodes(store, worldId).flatMap(({ id }) => listShotsWithClips(store, id, concerns))
    if (pictured.length === 0 && shots.length === 0) return undefined
    const next = [
      pictured.length > 0 && `make the pictures of ${list(pictured.map(({ name }) => name))} with submit_image_generation and targetAsset`,
      shots.length > 0 && `${pictured.length > 0 ? 'then ' : ''}make the clips of these shots with their shotId: ${list(shots)}`,
    ]
    return `The film still shows the earlier look. To change that, ${next.filter(Boolean).join(', ')}.`
  })
}

function listShotsWithClips(store: LocalStore, episodeId: string, concerns: (shot: ShotRecord) => boolean): string[] {
  const clips = listShotClips(store, episodeId)
  const shots = store.production.listShots(episodeId).filter(({ index }) => clips.some(({ shotIndex }) => shotIndex === index))
  return shots.filter(concerns).map(({ id }) => id)
}

/** Under the names that the tools take. */
function editedTexts(asset: Asset) {
  const facts = factsOf(asset)
  return {
    name: asset.name,
    gender: 'dna' in asset ? asset.gender : undefined,
    description: 'dna' in asset ? toText(facts.profile) : toText(asset.description),
    visualDescription: toText(facts.visualDescription),
    imagePrompt: readString(facts, 'imagePrompt', 'sourcePrompt') ?? '',
  }
}

const factsOf = (asset: Asset): JsonRecord => ('dna' in asset ? asset.dna : asset.metadata)

const lookOf = ({ imagePrompt, visualDescription, description, gender }: ReturnType<typeof editedTexts>) =>
  JSON.stringify([imagePrompt || visualDescription || description, gender])

const list = (names: readonly string[]) =>
  names.slice(0, MOST_LISTED).join(', ') + (names.length > MOST_LISTED ? ` and ${names.length - MOST_LISTED} more` : '')

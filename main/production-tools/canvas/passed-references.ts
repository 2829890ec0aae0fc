import {
  getPinnedReferenceIds,
  type ManualReference,
  manualReferenceId,
  readNodeUploads,
  showsSame,
} from '#schema/canvas/generation-inputs/index'
import type { VideoGenerationData } from '#schema/canvas/node-data'
import { listWorldEntities } from '#schema/canvas/world-assets/canonical-data'
import type { VideoReference } from '#schema/generation/media-requests'
import { setFields } from '#schema/production/set-fields'
import { isGenerationStyleReference } from '#schema/production/styles/style-images'
import { holdsAssetName } from '#schema/prompts/mentions/asset-name-search'
import { isOneOf, toList, toRecord, toText } from '#schema/record-reading'
import { WORLD_ASSET_KINDS, type WorldAssetKind, type WorldBundle } from '#schema/records/world'
import { splitFormName } from '#schema/scripts/assets/character-forms'
import type { LocalStore } from '../../store'
import type { PreparedVideoGeneration } from '../generation/prepare-video'

const PASSED = 'passed:'

interface Asset {
  kind: WorldAssetKind
  id: string
  name: string
}

interface PassingClip {
  data: VideoGenerationData
  world: WorldBundle | null
  /** The assets whose own pictures the clip is made with, by their ids. */
  listPicturedIds: (data: VideoGenerationData) => readonly string[]
}

/** Pictures, sounds and frames that come with an order stay with the clip, in the place of those of the order before. */
export function passReferences(
  store: LocalStore,
  { data, world, listPicturedIds }: PassingClip,
  { referenceImages, referenceMedia }: PreparedVideoGeneration['given'],
): VideoGenerationData {
  if (!referenceImages && !referenceMedia) return {}
  const own = readNodeUploads(data).filter(({ id = '' }) => !id.startsWith(PASSED))
  const pinned = getPinnedReferenceIds(data).filter((id) => !id.includes(PASSED))
  const without = { manualReferenceMedia: own, manualReferenceImages: undefined, pinnedReferenceIds: pinned }
  let pictured: Asset[] | undefined
  const listPictured = () => {
    const ids = pictured ? [] : listPicturedIds({ ...data, ...without })
    return (pictured ??= listAssets(world).filter(({ id }) => ids.includes(id)))
  }
  const passed = [...(referenceImages ?? []), ...(referenceMedia ?? [])].flatMap((reference) => {
    const subject = tellSubject(store, reference, world, listPictured)
    return reference.blobHash ? toUpload({ ...reference, blobHash: reference.blobHash }, subject) : []
  })
  return {
    ...without,
    manualReferenceMedia: [...own, ...passed],
    // They are sent whatever the prompt names.
    pinnedReferenceIds: [...pinned, ...passed.map(({ id }) => manualReferenceId(id!))],
  }
}

type Subject = Pick<ManualReference, 'label' | 'referenceRole' | 'worldEntityId'>

function toUpload(reference: VideoReference & { blobHash: string }, subject: Subject): ManualReference {
  const { blobHash, mediaKind, continuityBoundary, speakerName, referenceRole = 'reference' } = reference
  const id = `${PASSED}${referenceRole}:${blobHash}`
  return setFields<ManualReference>({ id, blobHash, mediaKind, continuityBoundary, speakerName, ...subject })
}

const listAssets = (world: WorldBundle | null): Asset[] =>
  world ? WORLD_ASSET_KINDS.flatMap((kind) => listWorldEntities(world, kind).map(({ id, name }) => ({ kind, id, name }))) : []

/**
 * Whom or what a picture shows: an asset that it names, else the one that it was drawn from, whose own picture it replaces. Somebody's other
 * coat beside their own picture, which the clip is to follow in every detail, would be paid for in vain. So where it can't be told of a
 * picture that may show one of those who are in the clip, the order fails.
 */
function tellSubject(store: LocalStore, reference: VideoReference, world: WorldBundle | null, listPictured: () => Asset[]): Subject {
  const { blobHash = '', mediaKind = 'image', referenceRole: role = 'reference' } = reference
  const label = toText(reference.mentionText || reference.referenceName || reference.label).replace(/^[@＠]/u, '') || undefined
  const isKind = isOneOf(WORLD_ASSET_KINDS, role)
  const given: Subject = { label, referenceRole: role }
  if (mediaKind !== 'image' || !(isKind || role === 'reference' || role === 'asset')) return given
  const assets = listAssets(world).filter(({ kind }) => !isKind || kind === role)
  const named = label && assets.find(({ kind, name }) => showsSame({ referenceRole: kind, referenceName: name }, label))
  if (named) return { label, referenceRole: named.kind, worldEntityId: named.id }

  const isPictured = ({ id }: Asset) => listPictured().some((asset) => asset.id === id)
  const drawnIds = listDrawnAssets(store, world, blobHash)
  const drawn = assets.filter(({ id }) => drawnIds.has(id))
  // A room is seen behind somebody, but nobody is in the picture of a room.
  const drawnPeople = drawn.filter(({ kind }) => kind === 'character')
  const subjects = drawnPeople.length > 0 ? drawnPeople : drawn
  const present = subjects.length > 1 ? subjects.filter(isPictured) : subjects
  if (present.length > 1) throw unclear(reference, present)
  if (present[0]) return showLook(present[0], label)
  if (subjects.length > 0 || role === 'prop') return given

  const isCalledAfter = ({ name }: Asset) => label !== undefined && holdsAssetName(label, name)
  const places = listPictured().filter(({ kind }) => kind === 'scene')
  if (role === 'scene') {
    // A clip plays in one place, be it at night or in ruins. Of a house and its kitchen, the longer name tells more.
    const [place] = label ? places.filter(isCalledAfter).sort((one, other) => other.name.length - one.name.length) : places
    return place && (label || places.length === 1) ? showLook(place, label) : given
  }
  const people = listPictured().filter((asset) => asset.kind === 'character' && (!label || isCalledAfter(asset)))
  const possible = role === 'character' ? people : [...people, ...places.filter(isCalledAfter)]
  const [subject, another] = possible
  if (!subject) return given
  if (role !== 'character' || !label || another) throw unclear(reference, possible)
  return showLook(subject, label)
}

/** "Ann·red coat" is a look of Ann. */
function showLook({ kind, id, name }: Asset, label: string | undefined): Subject {
  const isNew = kind === 'character' && label && ![name, label].some(splitFormName) && !holdsAssetName(label, name)
  return { label: isNew ? `${name}·${label}` : name, referenceRole: kind, worldEntityId: id }
}

function unclear({ blobHash, url }: VideoReference, assets: readonly Asset[]): Error {
  const names = assets.map(({ name }) => name).join(', ')
  return new Error(
    `[REFERENCE_UNCLEAR] Nothing was ordered: the picture ${blobHash ?? url} may show another look of ${names}, and the clip would follow the old one. If it does, pass referenceRole "${assets[0]!.kind}" and whose look it is as referenceName. If not, pass what it shows as referenceName, with referenceRole "scene", "prop" or, where only the composition counts, "spatial_guide".`,
  )
}

/** The assets whose pictures a picture was made from, also by way of others. */
function listDrawnAssets(store: LocalStore, world: WorldBundle | null, blobHash: string, seen = new Set<string>()): Set<string> {
  if (!world || !blobHash || seen.has(blobHash)) return new Set()
  seen.add(blobHash)
  const ownId = findPicturedAsset(world, blobHash)
  if (ownId) return new Set([ownId])
  const sources = toList(store.tasks.getGenerationTaskOfPicture(blobHash)?.input.referenceImages).map(toRecord)
  const content = sources.filter((source) => !isGenerationStyleReference(source))
  return new Set(content.flatMap((source) => [...listDrawnAssets(store, world, toText(source.blobHash), seen)]))
}

/** Whose picture it is or was. */
function findPicturedAsset(world: WorldBundle, blobHash: string): string | undefined {
  const attached = WORLD_ASSET_KINDS.flatMap((kind) => world[`${kind}Assets`])
  return (
    world.characters.find(({ primarySheetBlobHash }) => primarySheetBlobHash === blobHash)?.id ??
    attached.find((attachment) => attachment.blobHash === blobHash)?.parentId ??
    world.assetImageVersions.find((version) => version.blobHash === blobHash)?.entityId
  )
}

import type { CanvasWindow } from '../canvas-document'
import { once } from '../canvas-index'
import { asNode, type WorldAssetData } from '../node-data'
import { isOneOf, type JsonRecord, readString, toText } from '../../record-reading'
import {
  type AssetAttachmentRecord,
  type CharacterRecord,
  type SceneRecord,
  WORLD_ASSET_KINDS,
  type WorldAssetKind,
  type WorldBundle,
} from '../../records/world'
import { factsOf } from '../../worlds/materialized-facts'
import { findShownAttachment } from './asset-card'

export function listWorldEntities(bundle: WorldBundle, kind: WorldAssetKind): readonly (CharacterRecord | SceneRecord)[] {
  return bundle[`${kind}s`]
}

interface WorldEntity {
  entity: CharacterRecord | SceneRecord
  attachments: AssetAttachmentRecord[]
}

/** Every node and every storyboard's asset asks for its entity, and a serial's world has hundreds of them. */
const indexWorldEntities = once((bundle: WorldBundle) => {
  const entities = new Map<string, WorldEntity>()
  for (const kind of WORLD_ASSET_KINDS) {
    for (const entity of listWorldEntities(bundle, kind)) {
      const key = `${kind}:${entity.id}`
      if (!entities.has(key)) entities.set(key, { entity, attachments: [] })
    }
    for (const attachment of bundle[`${kind}Assets`]) entities.get(`${kind}:${attachment.parentId}`)?.attachments.push(attachment)
  }
  return entities
})

/** What the world says of the asset that a node shows. Every field is named, so that it also clears what the node had before. */
export function resolveWorldAssetCanonicalData({ worldId, entityType, entityId }: JsonRecord, bundle: WorldBundle): WorldAssetData | null {
  if (worldId && worldId !== bundle.world.id) return null
  if (!isOneOf(WORLD_ASSET_KINDS, entityType)) return null
  const known = indexWorldEntities(bundle).get(`${entityType}:${toText(entityId)}`)
  if (!known) return null
  const { entity, attachments } = known
  const character = 'dna' in entity ? entity : undefined
  const image = findShownAttachment(entity, attachments)
  return {
    worldId: bundle.world.id,
    entityUri: `tovan://${entityType}/${entity.id}`,
    entityId: entity.id,
    entityType,
    entityName: entity.name,
    description: 'dna' in entity ? readString(entity.dna, 'profile', 'sourcePrompt') : (entity.description ?? undefined),
    entityRevision: entity.revision,
    attachmentId: image?.id,
    previewBlobHash: image?.blobHash ?? character?.primarySheetBlobHash ?? undefined,
    previewUrl: image?.previewUrl ?? undefined,
    prompt: readString(factsOf(entity), 'imagePrompt') ?? readString(image?.generationSource, 'prompt'),
    generationSource: image?.generationSource ?? {},
    ...(character && { voiceProfile: character.voiceProfile }),
    availability: 'available',
  }
}

/** A deleted asset's node keeps its name and description. */
const UNAVAILABLE: WorldAssetData = {
  availability: 'unavailable',
  attachmentId: undefined,
  previewBlobHash: undefined,
  previewUrl: undefined,
  generationSource: {},
}

const lookupOf = once((_bundle: WorldBundle) => new Map<string, WorldAssetData>())

/** What to lay over a node's data so that it shows its asset as the world has it now. Nothing for a node of another world. */
export function lookUpWorldAsset(data: WorldAssetData, bundle: WorldBundle): WorldAssetData | undefined {
  if (data.worldId !== bundle.world.id || !data.entityId) return resolveWorldAssetCanonicalData(data, bundle) ?? undefined
  const [lookup, key] = [lookupOf(bundle), `${data.entityType}:${data.entityId}`]
  const known = lookup.get(key) ?? resolveWorldAssetCanonicalData(data, bundle) ?? UNAVAILABLE
  lookup.set(key, known)
  return known
}

/** The node whose picture was ordered for an asset is called as that one is now, unless somebody has named it. The very node when it is. */
export function callAfterAsset(window: CanvasWindow, bundle: WorldBundle): CanvasWindow {
  const data = asNode(window, 'image-generation')?.data
  const { entityId, name: former } = data?.targetAsset ?? {}
  const found = entityId && WORLD_ASSET_KINDS.flatMap((kind) => indexWorldEntities(bundle).get(`${kind}:${entityId}`) ?? [])[0]
  if (!data || !found || !former || found.entity.name === former) return window
  const { name } = found.entity
  return { ...window, title: window.title === former ? name : window.title, data: { ...data, targetAsset: { ...data.targetAsset, name } } }
}

/** The data of a new node for the asset. */
export function createWorldAssetNodeData(bundle: WorldBundle, entityType: WorldAssetKind, entityId: string): WorldAssetData | null {
  const canonical = resolveWorldAssetCanonicalData({ entityType, entityId }, bundle)
  return canonical && { kind: 'world_asset', ...canonical, displayMode: 'compact' }
}

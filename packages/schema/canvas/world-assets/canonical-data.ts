import type { WorldAssetData } from '../node-data'
import { type JsonRecord, readString } from '../../record-reading'
import type { CharacterRecord, SceneRecord, WorldAssetKind, WorldBundle } from '../../records/world'
import { factsOf } from '../../worlds/materialized-facts'
import { findShownAttachment } from './asset-card'

export function listWorldEntities(bundle: WorldBundle, kind: WorldAssetKind): readonly (CharacterRecord | SceneRecord)[] {
  return bundle[`${kind}s`]
}

/** What the world says of the asset that a node shows. Every field is named, so that it also clears what the node had before. */
export function resolveWorldAssetCanonicalData({ worldId, entityType, entityId }: JsonRecord, bundle: WorldBundle): WorldAssetData | null {
  if (worldId && worldId !== bundle.world.id) return null
  if (entityType !== 'character' && entityType !== 'scene' && entityType !== 'prop') return null
  const entity = listWorldEntities(bundle, entityType).find(({ id }) => id === entityId)
  if (!entity) return null
  const character = 'dna' in entity ? entity : undefined
  const attachments = bundle[`${entityType}Assets`].filter(({ parentId }) => parentId === entity.id)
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

/** The data of a new node for the asset. */
export function createWorldAssetNodeData(bundle: WorldBundle, entityType: WorldAssetKind, entityId: string): WorldAssetData | null {
  const canonical = resolveWorldAssetCanonicalData({ entityType, entityId }, bundle)
  return canonical && { kind: 'world_asset', ...canonical, displayMode: 'compact' }
}

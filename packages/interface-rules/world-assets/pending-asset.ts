import type { JsonRecord } from '#schema/record-reading'
import type { AssetAttachmentRecord, CharacterRecord, WorldAssetKind } from '#schema/records/world'
import { type AssetCard, GENERATION_REFERENCE_ROLE } from '#schema/canvas/world-assets/asset-card'

const PENDING_REFERENCE = 'pending-generation-reference:'

export interface PendingAssetFields {
  worldId: string
  kind: WorldAssetKind
  name: string
  description: string
  gender?: CharacterRecord['gender'] | undefined
  voiceProfile?: JsonRecord | undefined
}

/** Stands for an asset that is being made and isn't stored yet. */
export function createPendingAssetCard({
  worldId,
  kind,
  name,
  description,
  gender = null,
  voiceProfile = {},
}: PendingAssetFields): AssetCard {
  const now = new Date().toISOString()
  const shared = { id: `pending-${kind}`, name, revision: 0, createdAt: now, updatedAt: now }
  const card = { ...shared, description, previewUrl: null, previewBlobHash: null, assets: [] }
  const entity = { ...shared, worldId, status: 'draft' }
  const dragData: AssetCard['dragData'] = {
    kind: 'world_asset',
    worldId,
    entityId: shared.id,
    entityType: kind,
    entityName: name,
    description,
    entityRevision: 0,
    generationSource: {},
  }
  if (kind !== 'character') return { ...card, kind, dragData, entity: { ...entity, description: description || null, metadata: {} } }
  return {
    ...card,
    kind,
    dragData: { ...dragData, generationSource: gender ? { characterGender: gender } : {}, voiceProfile },
    entity: { ...entity, gender, dna: {}, primarySheetBlobHash: null, voiceProfile },
  }
}

/** A reference image that was uploaded in the editor and is attached with the next save. */
export function createPendingGenerationReferenceAttachment(
  upload: { blobHash: string; fileName: string; previewUrl?: string | null; createdAt?: string } | null | undefined,
  asset: { kind: WorldAssetKind; id?: string | null | undefined } | null | undefined,
): AssetAttachmentRecord | null {
  if (!upload || !asset) return null
  const { blobHash, fileName, previewUrl = null, createdAt = new Date().toISOString() } = upload
  return {
    id: PENDING_REFERENCE + blobHash,
    parentId: asset.id ?? `pending-${asset.kind}`,
    role: GENERATION_REFERENCE_ROLE,
    label: fileName,
    blobHash,
    previewUrl,
    generationSource: { source: 'local_import', fileName, previewUrl },
    revision: 1,
    createdAt,
    updatedAt: createdAt,
  }
}

export function isPendingGenerationReference({ id }: AssetAttachmentRecord): boolean {
  return id.startsWith(PENDING_REFERENCE)
}

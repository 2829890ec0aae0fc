import type { JsonRecord } from '#schema/record-reading'

/** What the image is meant to become. The last three belong to shots, or wait to be sorted, and can't join a world. */
export type DraftTargetKind = 'character_sheet' | 'scene_ref' | 'prop_ref' | 'style_ref' | 'motion_board' | 'shot_concept' | 'unclassified'

export type DraftStatus = 'draft' | 'dismissed' | 'promoted'

/** An image that belongs to a project, a world or both, and isn't part of a world's cast and places yet. */
export interface DraftAsset {
  id: string
  projectId: string | null
  worldId: string | null
  targetKind: DraftTargetKind
  label: string | null
  prompt: string | null
  blobHash: string
  mimeType: string | null
  sizeBytes: number | null
  /** The canvas node that made the image. */
  sourceNodeId: string | null
  generationSource: JsonRecord
  status: DraftStatus
  promotedWorldId: string | null
  promotedEntityId: string | null
  promotedAssetId: string | null
  promotedAt: string | null
  createdAt: string
  updatedAt: string
}

export interface NewDraftAsset extends Pick<DraftAsset, 'targetKind' | 'blobHash'> {
  projectId?: string | null
  worldId?: string | null
  label?: string | null
  prompt?: string | null
  mimeType?: string | null
  sizeBytes?: number | null
  sourceNodeId?: string | null
  generationSource?: JsonRecord | null
}

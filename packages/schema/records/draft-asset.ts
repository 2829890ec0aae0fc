import type { JsonRecord } from '../record-reading'

/** What the image is meant to become. The last three belong to shots, or wait to be sorted, and can't join a world. */
export const DRAFT_TARGET_KINDS = [
  'character_sheet',
  'scene_ref',
  'prop_ref',
  'style_ref',
  'motion_board',
  'shot_concept',
  'unclassified',
] as const
export type DraftTargetKind = (typeof DRAFT_TARGET_KINDS)[number]

export const DRAFT_STATUSES = ['draft', 'dismissed', 'promoted'] as const
export type DraftStatus = (typeof DRAFT_STATUSES)[number]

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

export interface DraftFilter {
  /** "draft" when absent. */
  status?: DraftStatus
  /** Null for drafts without a project; absent for those of every project. */
  projectId?: string | null
  /** Likewise for worlds. */
  worldId?: string | null
}

export interface DraftAdoption {
  projectId: string
  worldId: string
  /** Of both lists, an empty one stands for none, an absent one for all. */
  sourceNodeIds?: readonly string[]
  targetKinds?: readonly DraftTargetKind[]
}

export interface DraftPromotionInput {
  draftAssetId: string
  worldId: string
  /** The draft's own when absent. */
  targetKind?: DraftTargetKind
  name?: string | null
}

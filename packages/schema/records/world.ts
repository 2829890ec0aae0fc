import type { JsonRecord } from '../record-reading'

export const WORLD_ASSET_KINDS = ['character', 'scene', 'prop'] as const
export type WorldAssetKind = (typeof WORLD_ASSET_KINDS)[number]

export interface WorldRecord {
  id: string
  workspaceId: string
  ownerId: string | null
  name: string
  lore: JsonRecord
  /** As stored; the world style rules read it. */
  style: JsonRecord
  revision: number
  status: string
  createdAt: string
  updatedAt: string
}

/** An entry of the world list; a world's lore and style come with its bundle. */
export type WorldSummary = Omit<WorldRecord, 'lore' | 'style'>

/** What an asset said before something else than its user replaced it. */
export interface EarlierTexts {
  id: string
  assetTexts: JsonRecord
  /** What an agent has written instead, for as long as nobody else goes on with it. */
  agentTexts?: JsonRecord
  /** Whoever wrote something else had not seen them. */
  isOverwritten?: boolean
  createdAt: string
}

interface WorldAssetRecord {
  id: string
  worldId: string
  name: string
  /** Only those that had no picture, with which they would be in its history. */
  earlierTexts?: EarlierTexts[]
  revision: number
  status: string
  createdAt: string
  updatedAt: string
}

export interface CharacterRecord extends WorldAssetRecord {
  gender: 'male' | 'female' | null
  dna: JsonRecord
  primarySheetBlobHash: string | null
  /** As stored; the character voice rules read it. */
  voiceProfile: JsonRecord
}

export interface SceneRecord extends WorldAssetRecord {
  description: string | null
  metadata: JsonRecord
}

export type PropRecord = SceneRecord

/** An image attached to a character, scene or prop. */
export interface AssetAttachmentRecord {
  id: string
  parentId: string
  /** What the image is for; a character's attachment always has one. */
  role: string | null
  label: string | null
  blobHash: string
  previewUrl: string | null
  /** How the image was made, as recorded on its blob. */
  generationSource: JsonRecord
  revision: number
  createdAt: string
  updatedAt: string
}

/** An image or voice sample that belongs to the world as a whole. */
export interface WorldSharedAssetRecord {
  id: string
  worldId: string
  /** "style_ref" marks a style reference image. */
  kind: string
  label: string | null
  blobHash: string
  styleProfileId: string | null
  previewUrl: string | null
  generationSource: JsonRecord
  revision: number
  createdAt: string
  updatedAt: string
}

/** One image of an asset's visual history. */
export interface WorldAssetImageVersion {
  id: string
  worldId: string
  entityKind: WorldAssetKind
  entityId: string
  blobHash: string
  previewUrl: string | null
  source: 'generated' | 'uploaded'
  /** The asset's description that went with this image: null when it isn't known, empty when there was none. */
  description: string | null
  /** Likewise for the asset's base prompt. */
  basePrompt: string | null
  /** The exact prompt that was submitted for a generated image. */
  generationPrompt: string | null
  generationSource: JsonRecord
  isCurrent: boolean
  createdAt: string
}

/** Which blob an asset held under a role at one of its revisions. */
export interface WorldAssetRevisionSnapshot {
  entityKind: WorldAssetKind
  entityId: string
  entityRevision: number
  assetRole: string
  blobHash: string
  label: string | null
  createdAt: string
}

/** A whole world as one value. */
export interface WorldBundle {
  world: WorldRecord
  characters: CharacterRecord[]
  characterAssets: AssetAttachmentRecord[]
  scenes: SceneRecord[]
  sceneAssets: AssetAttachmentRecord[]
  props: PropRecord[]
  propAssets: AssetAttachmentRecord[]
  sharedAssets: WorldSharedAssetRecord[]
  assetImageVersions: WorldAssetImageVersion[]
}

/** With the pictures and voices that shots may have locked, which only its store knows. */
export interface TravellingWorldBundle extends WorldBundle {
  revisionSnapshots: WorldAssetRevisionSnapshot[]
}

/** A world that arrives as a whole: it lands in a workspace of this machine, and older writers left some fields out. */
export interface ArrivingWorldBundle {
  world: Omit<WorldRecord, 'workspaceId' | 'ownerId'>
  characters: ArrivingCharacter[]
  characterAssets: ArrivingAttachment[]
  scenes: SceneRecord[]
  sceneAssets: ArrivingAttachment[]
  props: PropRecord[]
  propAssets: ArrivingAttachment[]
  sharedAssets: PartialIn<WorldSharedAssetRecord, 'styleProfileId' | 'previewUrl' | 'generationSource'>[]
  assetImageVersions?: PartialIn<
    WorldAssetImageVersion,
    'previewUrl' | 'description' | 'basePrompt' | 'generationPrompt' | 'generationSource'
  >[]
  revisionSnapshots?: WorldAssetRevisionSnapshot[] | undefined
}

export type ArrivingCharacter = PartialIn<CharacterRecord, 'gender'>

export type ArrivingAttachment = PartialIn<AssetAttachmentRecord, 'role' | 'previewUrl' | 'generationSource'>

type PartialIn<T, Key extends keyof T> = Omit<T, Key> & Partial<Pick<T, Key>>

/** The latest progress of an asset's image generation. */
export interface WorldAssetGenerationState {
  worldId: string
  entityType: WorldAssetKind
  entityId: string
  sourceProjectId: string | null
  sourceWindowId: string | null
  state: JsonRecord
  updatedAt: string
}

import type { Outsider } from '#schema/canvas/replaced-work/index'
import type { WorldAssetReferenceAudit } from '#schema/production/asset-reference-audit'
import type { WorldStyleProfile } from '#schema/production/styles/world-style'
import type { JsonRecord } from '#schema/record-reading'
import type { NewCharacter, NewSceneOrProp, WorldAssetSelection, WorldPatch } from '#schema/records/new-world-records'
import type {
  AssetAttachmentRecord,
  CharacterRecord,
  PropRecord,
  SceneRecord,
  WorldAssetGenerationState,
  WorldAssetKind,
  WorldBundle,
  WorldRecord,
  WorldSharedAssetRecord,
  WorldSummary,
} from '#schema/records/world'
import type { KeptTexts } from '#schema/worlds/overwritten-texts'
import { request } from '../method'
import type { RecycleBinItem } from './workspace-folder'

export interface NewWorld {
  name: string
  /** The account's own when absent. */
  workspaceId?: string | null
  lore?: JsonRecord | null
  style?: JsonRecord | null
}

export interface NewAttachment {
  blobHash: string
  role?: string | null
  label?: string | null
  previewUrl?: string | null
  /** "image" when absent. */
  kind?: string | null
  mimeType?: string | null
  sizeBytes?: number | null
  width?: number | null
  height?: number | null
  durationSeconds?: number | null
  /** How the image was made. */
  generationSource?: JsonRecord | null
}

export interface NewWorldSharedAsset extends Omit<NewAttachment, 'role' | 'kind'> {
  /** Such as "style_ref", or "voice_profile" for a recording that the user brings. */
  kind: string
  styleProfileId?: string | null
}

export interface WorldAssetDeletionResult {
  worldId: string
  deletedAt: string
  deletedAssets: WorldAssetSelection[]
  undoToken: string
}

export type NewWorldAssetGenerationState = Pick<WorldAssetGenerationState, 'worldId' | 'entityType' | 'entityId'> & {
  sourceProjectId?: string | null
  sourceWindowId?: string | null
  state?: JsonRecord | null
}

/** What the user wrote in an asset and somebody else has replaced. */
export interface OverwrittenText extends KeptTexts {
  by: Outsider
}

export const worlds = {
  /** Latest change first. */
  listWorlds: request<() => Promise<WorldSummary[]>>(),
  createWorld: request<(world: NewWorld) => Promise<WorldRecord>>(),
  getWorld: request<(worldId: string) => Promise<WorldBundle | null>>(),
  listWorldAssetGenerationStates: request<(worldId: string) => Promise<WorldAssetGenerationState[]>>(),
  /** Answers the stored state, which stays when it is newer. */
  upsertWorldAssetGenerationState: request<(state: NewWorldAssetGenerationState) => Promise<WorldAssetGenerationState>>(),
  updateWorld: request<(worldId: string, patch: WorldPatch) => Promise<WorldRecord>>(),
  /** Before a style of the user's own is taken out of its world. */
  keepRemovedStyle: request<(worldId: string, style: WorldStyleProfile) => Promise<void>>(),
  archiveWorld: request<(worldId: string) => Promise<RecycleBinItem>>(),
  /** Of a world that all users of this computer share, the copy of the account that has signed in. It is made at the first call. */
  copyWorldToAccount: request<(worldId: string) => Promise<WorldBundle>>(),

  createCharacter: request<(worldId: string, character: NewCharacter) => Promise<CharacterRecord>>(),
  updateCharacter: request<(characterId: string, patch: Partial<NewCharacter>) => Promise<CharacterRecord>>(),
  createScene: request<(worldId: string, scene: NewSceneOrProp) => Promise<SceneRecord>>(),
  updateScene: request<(sceneId: string, patch: Partial<NewSceneOrProp>) => Promise<SceneRecord>>(),
  createProp: request<(worldId: string, prop: NewSceneOrProp) => Promise<PropRecord>>(),
  updateProp: request<(propId: string, patch: Partial<NewSceneOrProp>) => Promise<PropRecord>>(),

  deleteWorldAssets: request<(deletion: { worldId: string; assets: WorldAssetSelection[] }) => Promise<WorldAssetDeletionResult>>(),
  undoWorldAssetDeletion: request<(undoToken: string) => Promise<WorldBundle>>(),
  /** What others have written over in the assets of a world. Each is answered once, for its user to hear of it. */
  takeOverwrittenTexts: request<(worldId: string) => Promise<OverwrittenText[]>>(),
  /** How much of the canvases would lose its asset. */
  inspectWorldAssetReferences: request<(assets: WorldAssetSelection[]) => Promise<WorldAssetReferenceAudit>>(),

  /** Takes the place of the image that had the role before. */
  attachCharacterAsset: request<(characterId: string, asset: NewAttachment & { role: string }) => Promise<AssetAttachmentRecord>>(),
  attachSceneAsset: request<(sceneId: string, asset: NewAttachment) => Promise<AssetAttachmentRecord>>(),
  attachPropAsset: request<(propId: string, asset: NewAttachment) => Promise<AssetAttachmentRecord>>(),
  attachWorldSharedAsset: request<(worldId: string, asset: NewWorldSharedAsset) => Promise<WorldSharedAssetRecord>>(),
  removeWorldAssetGenerationReference: request<(kind: WorldAssetKind, entityId: string) => Promise<void>>(),
}

/*
 * Declares the requests that store, list and change draft assets, promote them, and turn generated
 * assets into entities of a world. Each signature is only a type argument of `request`, and the
 * contract derives the page's function from it. Promotion and version activation answer the world
 * bundle too, so the page needs no second request for it.
 */
import type { DraftAdoption, DraftAsset, DraftFilter, DraftPromotionInput, DraftStatus, NewDraftAsset } from '#schema/records/draft-asset'
import type { MaterializationInput, MaterializationResult, MaterializedEntities } from '#schema/records/generated-world-asset'
import type { WorldAssetImageVersion, WorldAssetKind, WorldBundle } from '#schema/records/world'
import { request } from '../method'

/**
 * All four ids travel together as the one argument of `activateWorldAssetImageVersion`.
 */
export interface ImageVersionSelection {
  worldId: string
  entityKind: WorldAssetKind
  entityId: string
  versionId: string
}

/**
 * Spread into `localStore` before `production`: a member of the same name there would replace one
 * of these without a compile error.
 */
export const drafts = {
  createDraftAsset: request<(draft: NewDraftAsset) => Promise<DraftAsset>>(),
  /** Latest change first. */
  listDraftAssets: request<(filter?: DraftFilter | null) => Promise<DraftAsset[]>>(),
  updateDraftAsset: request<(draftAssetId: string, patch: { label?: string | null; status?: DraftStatus }) => Promise<DraftAsset>>(),
  /** Shows drafts of a project in its world too. Answers those that joined it. */
  adoptProjectDraftAssets: request<(adoption: DraftAdoption) => Promise<DraftAsset[]>>(),
  promoteDraftAsset: request<(promotion: DraftPromotionInput) => Promise<{ draftAsset: DraftAsset; world: WorldBundle }>>(),
  materializeGeneratedWorldAsset: request<(asset: MaterializationInput) => Promise<MaterializationResult>>(),
  /** Several assets of one world. */
  materializeGeneratedWorldAssets: request<(worldId: string, assets: readonly MaterializationInput[]) => Promise<MaterializedEntities>>(),
  activateWorldAssetImageVersion:
    request<(selection: ImageVersionSelection) => Promise<{ version: WorldAssetImageVersion; world: WorldBundle }>>(),
}

/*
 * Turns an open draft into a record of a world and marks the draft as promoted. Inside a single
 * write, the checks on world, workspace, status and image come first, then the entity and its
 * image are made, and the draft is saved with their ids. The draft therefore stays as a trace of
 * where the image went. The world is read last, so the returned bundle contains the new records.
 */
import type { DraftAsset, DraftPromotionInput, DraftTargetKind } from '#schema/records/draft-asset'
import type { WorldAssetKind, WorldBundle } from '#schema/records/world'
import { resolveDraftAssetName } from '#schema/scripts/assets/asset-naming'
import { canonicalImageRole } from '#schema/records/canonical-image-role'
import { readPromotedCharacter, readPromotedSceneOrProp, requirePromotedAssetKind } from '#schema/worlds/promoted-draft'
import type { DraftAssets } from './draft-assets'
import { saveDraft } from './draft-rows'
import type { Projects } from './projects'
import type { StoreCore } from '../store-core'
import { announceWorldChange, operationsOf } from '../worlds/world-writes'
import type { Worlds } from '../worlds/worlds'

/** Makes characters, scenes, props and style images of a world out of drafts. */
export class DraftPromotion {
  readonly #core: StoreCore
  readonly #projects: Projects
  readonly #worlds: Worlds
  readonly #drafts: DraftAssets

  constructor(core: StoreCore, projects: Projects, worlds: Worlds, drafts: DraftAssets) {
    this.#core = core
    this.#projects = projects
    this.#worlds = worlds
    this.#drafts = drafts
  }

  promoteDraftAsset(input: DraftPromotionInput): { draftAsset: DraftAsset; world: WorldBundle } {
    const { draftAssetId, worldId } = input
    return this.#core.write(() => {
      this.#core.repositories.worlds.requireWorld(worldId)
      // Throws for a draft that the active account cannot see.
      const draft = this.#drafts.requireDraftAsset(draftAssetId)
      this.#requireSameWorkspace(draft, worldId)
      // Keeps an image from being promoted twice. A dismissed draft has to be opened again first.
      if (draft.status !== 'draft') throw new Error('Draft asset is not promotable.')
      this.#core.blobReferences.requireAccessibleBlob(draft.blobHash)
      // Names the world that the draft goes to, which can differ from the draft's own.
      this.#core.emitChange('draft_assets', { ...(draft.projectId && { projectId: draft.projectId }), worldId, entityId: draft.id })

      // The chosen kind decides what is made, but is not written back: an 'unclassified' draft
      // promoted as a scene stays 'unclassified' in its row.
      const targetKind = input.targetKind ?? draft.targetKind
      const name = resolveDraftAssetName(input.name, draft.label, draft.prompt, targetKind, draft.generationSource)
      const { entityId, assetId } = this.#createAsset(draft, worldId, targetKind, name)
      // The world's asset gets its own reference to the image, beside the one held by the draft,
      // and needs the asset's id for it.
      this.#core.blobReferences.bindWorldBlob(worldId, draft.blobHash, 'world_asset', assetId)
      const now = new Date().toISOString()
      // The entity id is null for a style image, which has only an asset.
      const promotion = { promotedWorldId: worldId, promotedEntityId: entityId, promotedAssetId: assetId, promotedAt: now }
      const draftAsset: DraftAsset = { ...draft, ...promotion, status: 'promoted', updatedAt: now }
      saveDraft(this.#core, draftAsset)
      // Syncs the draft's own owner, which need not be the world it was promoted into.
      if (draft.projectId) this.#core.enqueueProjectSync(draft.projectId)
      else if (draft.worldId) this.#core.enqueueWorldSync(draft.worldId)
      announceWorldChange(this.#core, worldId, entityId ?? undefined)
      const world = this.#worlds.getWorld(worldId)
      if (!world) throw new Error(`World ${worldId} was not found after promotion.`)
      return { draftAsset, world }
    })
  }

  /**
   * A project decides before the draft's own world does. A draft with neither passes without a
   * comparison.
   */
  #requireSameWorkspace({ projectId, worldId: ownWorldId }: DraftAsset, worldId: string): void {
    if (projectId) {
      this.#projects.requireProjectWorldWorkspace(projectId, worldId)
    } else if (ownWorldId) {
      const { worlds } = this.#core.repositories
      // If the draft's own world is gone, the left side is undefined and cannot equal a workspace
      // id, so the promotion is refused.
      if (worlds.getWorldRecord(ownWorldId)?.workspaceId !== worlds.requireWorld(worldId).workspaceId) {
        throw new Error('A draft asset can only be promoted within its Workspace.')
      }
    }
  }

  #createAsset(
    draft: DraftAsset,
    worldId: string,
    targetKind: DraftTargetKind,
    name: string,
  ): { entityId: string | null; assetId: string } {
    const { worlds } = this.#core.repositories
    const { blobHash, mimeType, sizeBytes, generationSource } = draft
    // An empty label counts as missing here and gives way to the resolved name.
    const image = { blobHash, mimeType, sizeBytes, generationSource, label: draft.label || name }
    // Style images hang on the world itself, so no entity is created.
    if (targetKind === 'style_ref') {
      return { entityId: null, assetId: worlds.attachWorldSharedAsset(worldId, { ...image, kind: targetKind }).id }
    }
    // Narrows the target to character, scene or prop and refuses the rest, such as 'motion_board',
    // before an entity is made for it.
    const kind = requirePromotedAssetKind(targetKind)
    const entityId = this.#createEntity(draft, worldId, kind, name)
    // The entity must exist before an image can be attached to it. The role follows from the kind:
    // 'character_sheet' for a character, 'reference' for a scene.
    const { id: assetId } = operationsOf(worlds, kind).attach(entityId, { ...image, role: canonicalImageRole(kind), kind: 'image' })
    return { entityId, assetId }
  }

  #createEntity(draft: DraftAsset, worldId: string, kind: WorldAssetKind, name: string): string {
    if (kind === 'character') {
      // A character also records the image as its primary sheet, which scenes and props do not
      // have.
      const character = { name, ...readPromotedCharacter(draft), primarySheetBlobHash: draft.blobHash }
      return this.#worlds.createCharacter(worldId, character).id
    }
    const record = { name, ...readPromotedSceneOrProp(draft) }
    return (kind === 'scene' ? this.#worlds.createScene(worldId, record) : this.#worlds.createProp(worldId, record)).id
  }
}

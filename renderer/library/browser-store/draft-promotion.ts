import type { DraftAsset, DraftTargetKind } from '#schema/records/draft-asset'
import type { WorldBundle } from '#schema/records/world'
import { readJsonString, resolveDraftAssetName } from '#schema/scripts/assets/asset-naming'
import { canonicalImageRole } from '#schema/records/canonical-image-role'
import { readPromotedCharacter, readPromotedSceneOrProp, requirePromotedAssetKind } from '#schema/worlds/promoted-draft'
import type { ContentStore } from '../local-store'
import { attachImage, attachSharedAsset } from './attachments'
import { addCharacter } from './characters'
import { requireDraft } from './draft-assets'
import { addSceneOrProp } from './scenes-and-props'
import { now } from './timestamps'
import { changeWorld, visibleBrowserBundle } from './world-state'

export const draftPromotion = {
  async promoteDraftAsset({ draftAssetId, worldId, targetKind, name }) {
    return changeWorld(worldId, (bundle, state) => {
      const draft = requireDraft(state, draftAssetId)
      if (draft.status !== 'draft') throw new Error('Draft asset is not promotable.')
      const kind = targetKind ?? draft.targetKind
      const assetName = resolveDraftAssetName(name, draft.label, draft.prompt, kind, draft.generationSource)
      const promoted = createAsset(bundle, draft, kind, assetName)
      const promotedAt = now()
      Object.assign(draft, { ...promoted, status: 'promoted', promotedWorldId: worldId, promotedAt, updatedAt: promotedAt })
      return { draftAsset: draft, world: visibleBrowserBundle(bundle) }
    })
  },
} satisfies Partial<ContentStore>

function createAsset(
  bundle: WorldBundle,
  draft: DraftAsset,
  targetKind: DraftTargetKind,
  name: string,
): Pick<DraftAsset, 'promotedEntityId' | 'promotedAssetId'> {
  const { blobHash, generationSource } = draft
  const image = { blobHash, generationSource, label: draft.label || name }
  if (targetKind === 'style_ref') {
    const styleProfileId = readJsonString(generationSource, 'styleProfileId') || null
    return { promotedEntityId: null, promotedAssetId: attachSharedAsset(bundle, { ...image, kind: targetKind, styleProfileId }).id }
  }
  const kind = requirePromotedAssetKind(targetKind)
  const asset =
    kind === 'character'
      ? addCharacter(bundle, { name, ...readPromotedCharacter(draft) })
      : addSceneOrProp(bundle, kind, { name, ...readPromotedSceneOrProp(draft) })
  const attachment = attachImage(bundle, kind, asset, { ...image, role: canonicalImageRole(kind) })
  // It is made together with its image.
  asset.revision = 1
  return { promotedEntityId: asset.id, promotedAssetId: attachment.id }
}

import { visibleStoredImageUrl } from '#schema/canvas/visible-images'
import { findDuplicateName, trimEntityName } from '#schema/entity-names'
import type { DraftAsset } from '#schema/records/draft-asset'
import { type AssetGroups, compareDraftAssetsByLatest, findDuplicateWorldAsset } from '#interface-rules/world-assets/index'
import type { Translate } from '../../foundation/texts/i18n'
import { matchesSearch } from '../../foundation/matches-search'

export const draftSelectionKey = ({ id }: Pick<DraftAsset, 'id'>) => `draft:${id}`

export const draftAssetTitle = ({ label }: DraftAsset, t: Translate) => trimEntityName(label) || t('worlds.drafts.untitled')

/** Null for a picture that only shows a style. */
export function visibleWorldDraftImageUrl({ blobHash, generationSource, targetKind }: DraftAsset): string | null {
  return targetKind === 'style_ref' ? null : visibleStoredImageUrl({ blobHash, generationSource, previewUrl: null })
}

const isVisibleWorldDraftAsset = (draft: DraftAsset) => visibleWorldDraftImageUrl(draft) !== null

/** Newest first. */
export function selectShownDrafts(drafts: readonly DraftAsset[], search: string, t: Translate): DraftAsset[] {
  const matches = matchesSearch(search)
  return drafts.filter((draft) => isVisibleWorldDraftAsset(draft) && matches(draftAssetTitle(draft, t))).sort(compareDraftAssetsByLatest)
}

/** A draft may become an asset under its name, so that it shares the assets' names. */
export function isDraftAssetNameAvailable(groups: AssetGroups, drafts: readonly DraftAsset[], draft: DraftAsset, name: string): boolean {
  const named = drafts.map(({ id, label }) => ({ id, name: label ?? '' }))
  return name !== '' && !findDuplicateWorldAsset(groups, name) && !findDuplicateName(named, name, draft.id)
}

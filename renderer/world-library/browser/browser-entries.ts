import type { DraftAsset } from '#schema/records/draft-asset'
import { WORLD_ASSET_KINDS, type WorldAssetKind } from '#schema/records/world'
import type { AssetCard, AssetGroups } from '#interface-rules/world-assets/index'
import { draftSelectionKey } from '../drafts/draft-assets'
import { worldAssetSelectionKey } from './use-asset-selection'

/** What takes a place in the grid or list. The key of an asset or draft is that of its selection. */
export type BrowserEntry = { key: string } & (
  | { type: 'asset'; asset: AssetCard }
  | { type: 'draft'; draft: DraftAsset }
  | { type: 'create'; kind: WorldAssetKind }
  | { type: 'no-drafts'; loading: boolean }
)

export interface BrowserSection {
  id: WorldAssetKind | 'drafts'
  count: number
  items: BrowserEntry[]
}

/** Each kind ends with what makes a new one, and the drafts come last. */
export function listBrowserSections(groups: AssetGroups, drafts: readonly DraftAsset[], draftsLoading: boolean): BrowserSection[] {
  const ofKind = (kind: WorldAssetKind): BrowserSection => ({
    id: kind,
    count: groups[kind].length,
    items: [
      ...groups[kind].map((asset) => ({ type: 'asset' as const, key: worldAssetSelectionKey(asset), asset })),
      { type: 'create', key: `create:${kind}`, kind },
    ],
  })
  const items = drafts.map((draft): BrowserEntry => ({ type: 'draft', key: draftSelectionKey(draft), draft }))
  return [
    ...WORLD_ASSET_KINDS.map(ofKind),
    {
      id: 'drafts',
      count: drafts.length,
      items: items.length > 0 ? items : [{ type: 'no-drafts', key: 'no-drafts', loading: draftsLoading }],
    },
  ]
}

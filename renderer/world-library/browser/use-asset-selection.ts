import { useMemo, useState } from 'react'
import { isGenerationRunning } from '#schema/canvas/generation-state/index'
import type { DraftAsset } from '#schema/records/draft-asset'
import { WORLD_ASSET_KINDS } from '#schema/records/world'
import { type AssetCard, type AssetGroups, flattenAssetGroups } from '#interface-rules/world-assets/index'
import { useHomeSelection } from '../../library/collections/use-home-selection'
import { draftSelectionKey } from '../drafts/draft-assets'
import { matchesSearch } from '../../foundation/matches-search'
import type { WorldContent } from '../use-world-content'
import { projectReferences, type ReferenceSelectionContext } from './reference-counts'

export const worldAssetSelectionKey = ({ kind, id }: Pick<AssetCard, 'kind' | 'id'>) => `${kind}:${id}`

export type AssetSelection = ReturnType<typeof useAssetSelection>

export function filterAssetGroups(groups: AssetGroups, search: string): AssetGroups {
  const matches = matchesSearch(search)
  const found = { ...groups }
  for (const kind of WORLD_ASSET_KINDS) found[kind] = groups[kind].filter(({ name }) => matches(name))
  return found
}

/** Assets and drafts are selected together. What is no longer shown leaves the selection. */
export function useAssetSelection(
  shown: { groups: AssetGroups; drafts: readonly DraftAsset[] },
  generationById: WorldContent['generationById'],
  context: ReferenceSelectionContext | null,
) {
  const cards = useMemo(() => flattenAssetGroups(shown.groups), [shown.groups])
  const orderedKeys = useMemo(() => [...cards.map(worldAssetSelectionKey), ...shown.drafts.map(draftSelectionKey)], [cards, shown.drafts])
  const selection = useHomeSelection(orderedKeys)
  const [target, setTarget] = useState(context?.targetWindowId)
  if (target !== context?.targetWindowId) {
    setTarget(context?.targetWindowId)
    selection.clear()
  }

  const assets = cards.filter((card) => selection.ids.has(worldAssetSelectionKey(card)))
  const isGenerating = ({ id }: AssetCard) => isGenerationRunning(generationById[id] ?? {})
  return {
    ...selection,
    ...projectReferences(assets, context),
    orderedKeys,
    assets,
    drafts: shown.drafts.filter((draft) => selection.ids.has(draftSelectionKey(draft))),
    isGenerating,
    deletionBlocked: assets.some(isGenerating),
    selectAll: () => selection.update(new Set(orderedKeys)),
    /** Whether the menu of this asset stands for the whole selection. */
    isAmongSeveral: (asset: AssetCard) => selection.ids.size > 1 && selection.ids.has(worldAssetSelectionKey(asset)),
  }
}

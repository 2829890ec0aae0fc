import { useMemo } from 'react'
import type { WorldBundle } from '#schema/records/world'
import { buildAssetGroups } from '#interface-rules/world-assets/index'
import { buildWorldAssetImageGenerationById } from '../library/worlds/asset-card-generation'
import { useWorldAssetGenerationStatesQuery } from '../library/worlds/world-queries'

export type WorldContent = ReturnType<typeof useWorldContent>

/** A world's assets as cards. How their pictures are coming along is read from the store, so that it outlasts the page. */
export function useWorldContent(bundle: WorldBundle) {
  const { data: states } = useWorldAssetGenerationStatesQuery(bundle.world.id)
  const groups = useMemo(() => buildAssetGroups(bundle), [bundle])
  const generationById = useMemo(() => buildWorldAssetImageGenerationById(groups, states ?? []), [groups, states])
  return { bundle, groups, generationById }
}

import { useMemo } from 'react'
import { isGenerationRunning } from '#schema/canvas/generation-state/index'
import type { ImageGenerationData } from '#schema/canvas/node-data'
import { imageAddress } from '#schema/canvas/visible-images'
import { findOutdatedPicture, type OutdatedPicture } from '#schema/canvas/world-assets/outdated-pictures'
import { getWorldAssetIdentity } from '#interface-rules/canvas/world-asset-names'
import type { GeneratedScript, GeneratedScriptAsset } from '#schema/production/generated-script'
import { findAssetEntityId } from '#interface-rules/script-assets/prepare-identities'
import { resolveWorldStyleProfile } from '#schema/production/styles/world-style-resolution'
import { listShownAssets } from '#schema/scripts/shots/shown-assets'
import {
  getAllScriptAssets,
  getLinkedEntityId,
  getScriptAssetStyleRefreshState,
  isAssetGenerated,
} from '#interface-rules/script-state/index'
import {
  type AssetCard,
  buildAssetGroups,
  buildWorldAssetGenerationSourceMap,
  emptyAssetGroups,
  findAssetCardById,
} from '#interface-rules/world-assets/index'
import { currentStyleOf } from '#schema/worlds/style-snapshot'
import { useWorldAssetGenerations } from '../../nodes/frame/use-node-display'
import { useEditorState } from '../../workbench/editor/editor-context'

/** A script's asset with what the project's world knows of it. */
export interface ScriptAssetCard {
  asset: GeneratedScriptAsset
  worldCard: AssetCard | null
  imageUrl: string | null
  generation: ImageGenerationData
  isGenerating: boolean
  outdated: OutdatedPicture | undefined
  /** Or it is only spoken of or heard, and the film needs no picture of it. */
  isShown: boolean
}

/** Characters, scenes and props, in this order. */
export function useScriptAssetCards(script: GeneratedScript): ScriptAssetCard[] {
  const bundle = useEditorState((state) => state.activeWorld)
  const generations = useWorldAssetGenerations()
  const world = useMemo(() => {
    if (!bundle) return { groups: emptyAssetGroups, sources: new Map<string, never>(), style: undefined }
    const { profile } = resolveWorldStyleProfile(bundle.world.style)
    return {
      groups: buildAssetGroups(bundle),
      sources: buildWorldAssetGenerationSourceMap(bundle),
      style: profile && currentStyleOf(profile),
    }
  }, [bundle])
  return useMemo(() => {
    const { staleAssetIds } = getScriptAssetStyleRefreshState(script, world.style, world.sources)
    const shown = listShownAssets(script)
    return getAllScriptAssets(script).map((asset) => {
      const worldCard = findAssetCardById(world.groups[asset.kind], getLinkedEntityId(asset))
      // An agent may draw an asset that the script isn't linked to yet.
      const entityId = worldCard?.id ?? (bundle && findAssetEntityId(asset, bundle))
      const latest = generations.get(getWorldAssetIdentity({ worldId: bundle?.world.id, entityType: asset.kind, entityId }) ?? '')
      const generation: ImageGenerationData = (worldCard || (latest && isGenerationRunning(latest)) ? latest : undefined) ?? {
        status: asset.generationStatus ?? (isAssetGenerated(asset) ? 'complete' : 'idle'),
        generationError: asset.generationError,
      }
      const imageUrl = worldCard?.previewUrl ?? imageAddress({ blobHash: asset.imageBlobHash ?? null, sourceUrl: asset.imageUrl ?? null })
      return {
        asset,
        worldCard,
        imageUrl,
        generation,
        isGenerating: isGenerationRunning(generation),
        isShown: shown.includes(asset),
        outdated: staleAssetIds.includes(asset.id)
          ? 'staleStyle'
          : findOutdatedPicture({ entityId, generationSource: undefined }, undefined, bundle),
      }
    })
  }, [script, bundle, world, generations])
}

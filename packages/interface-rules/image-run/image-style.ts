import { normalizeReferencePolicy } from '#schema/production/reference-policy'
import { resolveWorldStyleOverrideProfile, resolveWorldStyleProfile } from '#schema/production/styles/world-style-resolution'
import type { ImageGenerationData } from '#schema/canvas/node-data'
import { readEnum, toText } from '#schema/record-reading'
import type { WorldBundle } from '#schema/records/world'
import {
  createWorldAssetGenerationStyleSnapshot,
  currentStyleOf,
  resolveWorldAssetGenerationStyleSnapshot,
} from '#schema/worlds/style-snapshot'

/** The style of an image. A run that is taken up again keeps the style that it was ordered in; style images are never part of it. */
export function resolveImageRunStyle(state: ImageGenerationData, world: WorldBundle | null, isAsset: boolean) {
  const { styleOverride, styleProfileId } = normalizeReferencePolicy(state.referencePolicy)
  const profileOf = (id?: string | null) => (isAsset && world ? resolveWorldStyleProfile(world.world.style, id).profile : undefined)
  const override = isAsset ? resolveWorldStyleOverrideProfile(styleOverride) : undefined
  const profile = override ?? profileOf(styleProfileId)
  const isOwnChoice = Boolean(styleProfileId) && styleProfileId !== profileOf()?.id
  // That of an earlier picture says nothing about this one.
  const order = toText(state.generationSource?.generationRunId) === state.generationRunId ? state.generationSource : undefined
  const storedMode = readEnum(order, ['inherit_world', 'asset_override'], 'styleSelectionMode')
  const selectionMode = override ? 'asset_override' : (storedMode ?? (isOwnChoice ? 'asset_override' : 'inherit_world'))
  const stored = selectionMode === 'inherit_world' ? resolveWorldAssetGenerationStyleSnapshot(order?.worldStyleSnapshot) : null
  const style = stored ?? (profile && currentStyleOf(profile))
  const snapshot = createWorldAssetGenerationStyleSnapshot(
    style && { ...style, styleReferenceBlobHashes: [], profileStyleReferenceBlobHashes: [] },
  )
  return { selectionMode, snapshot } as const
}

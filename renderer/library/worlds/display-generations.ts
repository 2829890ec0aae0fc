import { getWorldAssetIdentity } from '#interface-rules/canvas/world-asset-names'
import { isRecord, type JsonRecord } from '#schema/record-reading'
import { compareGenerationStateOrder } from '#schema/records/generation-state-order'
import type { WorldAssetGenerationState, WorldBundle } from '#schema/records/world'
import { resolveWorldAssetCanonicalData } from '#schema/canvas/world-assets/canonical-data'
import {
  type ImageGenerationState,
  parseWorldAssetGenerationState,
  reconcileWorldAssetGenerationWithCanonical,
} from './world-asset-generation'

/**
 * The latest generation of each asset by its identity, wherever it runs: on one of these nodes, in the asset editor or in
 * another project. A node knows its own run sooner than the store, so it wins a tie.
 */
export function buildWorldAssetDisplayGenerationMap(
  nodeData: readonly JsonRecord[],
  bundle: WorldBundle | null,
  stored: Iterable<WorldAssetGenerationState>,
): Map<string, JsonRecord> {
  const latest = new Map<string, JsonRecord>()
  function offer(asset: JsonRecord, state: ImageGenerationState | null) {
    const identity = getWorldAssetIdentity(asset)
    if (!identity || !state) return
    const canonical = (bundle && resolveWorldAssetCanonicalData(asset, bundle)) ?? asset
    const candidate = reconcileWorldAssetGenerationWithCanonical(state, canonical) ?? state
    const known = latest.get(identity)
    if (!known || compareGenerationStateOrder(candidate, known) >= 0) latest.set(identity, candidate)
  }
  for (const record of stored) offer({ ...record }, parseWorldAssetGenerationState(record))
  for (const data of nodeData) if (isRecord(data.imageGeneration)) offer(data, data.imageGeneration as ImageGenerationState)
  return latest
}

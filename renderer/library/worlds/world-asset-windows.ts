import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { isGenerationRunning } from '#schema/canvas/generation-state/index'
import { asNode, type WorldAssetData } from '#schema/canvas/node-data'
import { getWorldAssetIdentity } from '#interface-rules/canvas/world-asset-names'
import { trimEntityName } from '#schema/entity-names'
import { isEqual } from '#schema/is-equal'
import { setFields } from '#schema/production/set-fields'
import { isRecord } from '#schema/record-reading'
import { compareGenerationStateOrder } from '#schema/records/generation-state-order'
import type { WorldAssetGenerationState, WorldBundle } from '#schema/records/world'
import { callAfterAsset, lookUpWorldAsset } from '#schema/canvas/world-assets/canonical-data'
import {
  type ImageGenerationState,
  parseWorldAssetGenerationState,
  reconcileWorldAssetGenerationWithCanonical,
} from './world-asset-generation'

/** Brings every world asset node up to date with its world, and every picture's name, and numbers the nodes of one asset. The very list when nothing changes. */
export function resolveWorldAssetWindows(
  windows: CanvasWindow[],
  bundle: WorldBundle,
  storedByIdentity: ReadonlyMap<string, WorldAssetGenerationState>,
): CanvasWindow[] {
  const counts = new Map<string, number>()
  const resolved = windows.map((window) => {
    const own = asNode(window, 'world-asset')?.data
    if (!own) return callAfterAsset(window, bundle)
    const current = { ...own, ...lookUpWorldAsset(own, bundle) }
    const identity = getWorldAssetIdentity(current)
    const generation = chooseGeneration(window.id, own, storedByIdentity.get(identity ?? ''))
    const data = { ...current, imageGeneration: reconcileWorldAssetGenerationWithCanonical(generation, current) ?? undefined }
    let { title } = window
    if (identity) {
      const count = counts.get(identity) ?? 0
      counts.set(identity, count + 1)
      const name = trimEntityName(data.entityName) || title
      // A title that stands in for the name may have its number already.
      title = data.instanceName = count === 0 || !data.entityName ? name : `${name}-${count}`
    }
    return title === window.title && isEqual(data, own)
      ? window
      : { ...window, title, data: setFields(data), updatedAt: new Date().toISOString() }
  })
  return resolved.some((window, index) => window !== windows[index]) ? resolved : windows
}

/**
 * The store may know more of the node's run, as after a restart. It never queues a run, which would be paid for, and ends one
 * only with its result: a run that was taken up again is still stored as failed for a moment.
 */
function chooseGeneration(windowId: string, data: WorldAssetData, record: WorldAssetGenerationState | undefined) {
  const own = isRecord(data.imageGeneration) ? (data.imageGeneration as ImageGenerationState) : null
  const stored = record?.sourceWindowId === windowId ? parseWorldAssetGenerationState(record) : null
  if (!own || !stored || stored.status === 'queued' || compareGenerationStateOrder(stored, own) <= 0) return own
  return isGenerationRunning(own) && (stored.status !== 'complete' || stored.assetStoreError) ? own : stored
}

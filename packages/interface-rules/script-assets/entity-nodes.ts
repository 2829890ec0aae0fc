import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { indexWindows } from '#schema/canvas/canvas-index'
import { createId } from '#schema/canvas/create-id'
import { asNode, type WorldAssetData } from '#schema/canvas/node-data'
import { worldAssetNodeSize } from '#schema/canvas/node-sizes'
import type { GeneratedScript } from '#schema/production/generated-script'
import type { WorldBundle } from '#schema/records/world'
import { createWorldAssetInstanceName } from '../canvas/world-asset-names'
import { getAllScriptAssets } from '../script-state/script-assets'
import { createScriptWorldAssetData } from '#schema/canvas/world-assets/canonical-snapshot'

/** A new node gets its place when its kind is laid out. */
export function createEntityNode(
  windows: readonly CanvasWindow[],
  { id: scriptWindowId, x, y }: CanvasWindow,
  data: WorldAssetData,
  replaced: CanvasWindow | undefined,
): CanvasWindow {
  const instanceName = createWorldAssetInstanceName(data, windows)
  const zIndex = windows.reduce((top, window) => Math.max(top, window.zIndex), 0) + 1
  return {
    ...(replaced ?? { id: createId('window'), type: 'world-asset', x, y, ...worldAssetNodeSize, zIndex }),
    title: instanceName,
    data: { ...data, instanceName, autoCreatedByScriptWindowId: scriptWindowId } satisfies WorldAssetData,
    updatedAt: new Date().toISOString(),
  }
}

/**
 * Clips stay connected to the node of an asset whose entity was deleted. When the asset has got another entity, as by saving it
 * in its editor, that one is shown there. The very list when nothing changes.
 */
export function replaceDeletedEntities(
  windows: CanvasWindow[],
  scriptNode: CanvasWindow,
  script: GeneratedScript,
  bundle: WorldBundle,
): CanvasWindow[] {
  let next = windows
  for (const asset of getAllScriptAssets(script)) {
    const node = indexWindows(next).get(asset.worldAssetWindowId ?? '')
    if (asNode(node, 'world-asset')?.data.availability !== 'unavailable') continue
    const data = createScriptWorldAssetData(asset, bundle)
    if (data && data.entityId !== node?.data.entityId)
      next = next.map((window) => (window === node ? createEntityNode(next, scriptNode, data, node) : window))
  }
  return next
}

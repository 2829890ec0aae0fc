import type { CanvasDocument, CanvasWindow } from '#schema/canvas/canvas-document'
import { indexWindows } from '#schema/canvas/canvas-index'
import { createId } from '#schema/canvas/create-id'
import { getScriptAssetWindowIdsByKind } from '#schema/canvas/layout/script-batches'
import { asNode, type WorldAssetData } from '#schema/canvas/node-data'
import { getWorldAssetIdentity } from '../canvas/world-asset-names'
import type { GeneratedScript } from '#schema/production/generated-script'
import type { WorldBundle } from '#schema/records/world'
import { syncScriptShotAssetReferences } from '#schema/scripts/mentions/script-asset-mentions'
import { getScriptAssetPreparationStatus } from '../materialization/script-asset-links'
import { findReferenceNode, leadsInto } from '../materialization/script-asset-node'
import { getAllScriptAssets, patchScriptAssets } from '../script-state/script-assets'
import { createScriptWorldAssetData } from '#schema/canvas/world-assets/canonical-snapshot'
import { type FormatAssetGroupTitle, groupScriptAssetNodes, patchScriptNode } from './canvas-sync'
import { createEntityNode } from './entity-nodes'

export interface PreparedScriptAssets {
  document: CanvasDocument
  scriptWindowId: string
  /** Only its assets count, and of those only the ones that the node's script still has. */
  preparedScript: GeneratedScript
  worldBundle: WorldBundle
  formatGroupTitle: FormatAssetGroupTitle
}

/** Shows each asset that has an entity on one node, connected to the script and grouped. Without a script when the node has none. */
export function applyPreparedScriptAssetsToCanvas({
  document: before,
  scriptWindowId,
  preparedScript,
  worldBundle,
  formatGroupTitle,
}: PreparedScriptAssets): { document: CanvasDocument; script: GeneratedScript | undefined } {
  const scriptNode = asNode(indexWindows(before.windows).get(scriptWindowId), 'script')
  const current = scriptNode?.data.script
  if (!scriptNode || !current) return { document: before, script: undefined }

  const prepared = new Map(getAllScriptAssets(preparedScript).map((asset) => [asset.id, asset]))
  const merged = syncScriptShotAssetReferences(patchScriptAssets(current, (asset) => prepared.get(asset.id) ?? asset)).script
  let document = before
  const script = patchScriptAssets(merged, (asset) => {
    const data = prepared.has(asset.id) && createScriptWorldAssetData(asset, worldBundle)
    if (!data) return asset
    const shown = showEntity(document, scriptNode, data, asset.worldAssetWindowId)
    document = shown.document
    return shown.windowId === asset.worldAssetWindowId ? asset : { ...asset, worldAssetWindowId: shown.windowId }
  })

  const usedIds = listNodeIds(script)
  const obsoleteIds = new Set(listNodeIds(current).filter((id) => !usedIds.includes(id)))
  const connections = document.connections.filter(
    ({ fromWindowId, toWindowId }) => toWindowId !== scriptWindowId || !obsoleteIds.has(fromWindowId),
  )
  const windows = patchScriptNode(document.windows, scriptWindowId, {
    script,
    assetPreparationStatus: getScriptAssetPreparationStatus(script),
  })
  const unplaced = new Set(windows.map(({ id }) => id).filter((id) => !indexWindows(before.windows).has(id)))
  const grouping = { scriptWindowId, windowIdsByKind: getScriptAssetWindowIdsByKind(script), unplaced, formatGroupTitle }
  return { document: groupScriptAssetNodes({ ...document, windows, connections }, grouping), script }
}

const listNodeIds = (script: GeneratedScript) => getAllScriptAssets(script).map(({ worldAssetWindowId }) => worldAssetWindowId)

/** Leaves exactly one node of the entity connected into the script: one that shows it, the asset's earlier one, or a new one. */
function showEntity(document: CanvasDocument, scriptNode: CanvasWindow, data: WorldAssetData, preferredId: string | undefined) {
  const identity = getWorldAssetIdentity(data)
  const showsEntity = (window: CanvasWindow) => window.type === 'world-asset' && getWorldAssetIdentity(window.data) === identity
  const found = findReferenceNode(document, scriptNode.id, preferredId, showsEntity)
  const node = found && showsEntity(found) ? found : createEntityNode(document.windows, scriptNode, data, found)
  const windows = found ? document.windows.map((window) => (window === found ? node : window)) : [...document.windows, node]
  const doubleIds = new Set(windows.filter((window) => window !== node && showsEntity(window)).map(({ id }) => id))
  const connections = document.connections.filter(
    ({ fromWindowId, toWindowId }) => toWindowId !== scriptNode.id || !doubleIds.has(fromWindowId),
  )
  if (!leadsInto(connections, node.id, scriptNode.id)) {
    connections.push({ id: createId('connection'), fromWindowId: node.id, toWindowId: scriptNode.id, createdAt: new Date().toISOString() })
  }
  return { document: { ...document, windows, connections }, windowId: node.id }
}

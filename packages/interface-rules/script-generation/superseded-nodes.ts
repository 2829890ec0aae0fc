import type { CanvasConnection, CanvasDocument, CanvasWindow } from '#schema/canvas/canvas-document'
import { isCanvasNodeWorkflowActive } from '../canvas/is-canvas-node-workflow-active'
import { indexInputs } from '#schema/canvas/canvas-index'
import { withoutNodes } from '#schema/canvas/without-nodes'
import type { GeneratedScript } from '#schema/production/generated-script'
import { findScriptAssetForImageWindow } from '#schema/canvas/asset-windows'
import { getAllScriptAssets } from '../script-state/script-assets'
import type { ScriptChange } from './dependent-nodes'

/**
 * Clears away what a new script has made needless: image nodes of assets that a world asset node shows now, and the nodes that
 * the script node had made for assets that it no longer has. One that the user has connected elsewhere is only let go of.
 */
export function removeSupersededAssetNodes(document: CanvasDocument, { scriptWindowId, previousScript, nextScript }: ScriptChange) {
  const currentIds = listAssetNodeIds(nextScript)
  const assets = getAllScriptAssets(nextScript)
  const inputIds = new Set(
    indexInputs(document.connections)
      .get(scriptWindowId)
      ?.map(({ fromWindowId }) => fromWindowId),
  )
  const obsoleteIds = new Set(listAssetNodeIds(previousScript).filter((id) => !currentIds.includes(id)))
  const kept = document.connections.filter(
    ({ fromWindowId, toWindowId }) => toWindowId !== scriptWindowId || !obsoleteIds.has(fromWindowId),
  )

  function isNeedless(window: CanvasWindow): boolean {
    const { id, type, data } = window
    if (type === 'image-generation') {
      const asset = inputIds.has(id) ? findScriptAssetForImageWindow(assets, window) : undefined
      return Boolean(asset?.worldAssetWindowId) && !isCanvasNodeWorkflowActive(type, data)
    }
    const isOwn = obsoleteIds.has(id) && data.autoCreatedByScriptWindowId === scriptWindowId
    return isOwn && !kept.some((connection) => touches(connection, id)) && !isCanvasNodeWorkflowActive(type, data)
  }

  const removedIds = new Set(document.windows.filter(isNeedless).map(({ id }) => id))
  return withoutNodes({ ...document, connections: kept }, removedIds)
}

const touches = ({ fromWindowId, toWindowId }: CanvasConnection, id: string) => fromWindowId === id || toWindowId === id

function listAssetNodeIds(script: GeneratedScript | undefined) {
  return script ? getAllScriptAssets(script).flatMap(({ worldAssetWindowId, imageWindowId }) => [worldAssetWindowId, imageWindowId]) : []
}

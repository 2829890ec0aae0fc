import type { CanvasDocument, CanvasWindow } from '#schema/canvas/canvas-document'
import { asNode } from '#schema/canvas/node-data'
import { readOrderSources } from '#schema/canvas/video-order/planned-order'
import { readStoredOrder } from '#schema/canvas/video-order/video-order'
import { isEqual } from '#schema/is-equal'
import { listRenamedLooks } from '#schema/scripts/assets/character-forms'
import { renameScriptAssetsInShots } from '#schema/scripts/shots/renamed-asset'
import { findScriptAsset } from '../materialization/script-asset-links'
import { getAllScriptAssets } from '../script-state/script-assets'
import { renameSourceImageWindows } from './asset-edits'

export const renameScriptAssetOnCanvas = (document: CanvasDocument, scriptWindowId: string, assetId: string, name: string) =>
  renameScriptAssetsOnCanvas(document, scriptWindowId, new Map([[assetId, name]]))

/** The canvas in which assets of a script, by their ids, are called otherwise, with their other looks. No clip is out of date for a name. */
export function renameScriptAssetsOnCanvas(
  document: CanvasDocument,
  scriptWindowId: string,
  names: ReadonlyMap<string, string>,
): CanvasDocument {
  const renamings = [...names].flatMap(([assetId, name]) => {
    const found = findScriptAsset(document, scriptWindowId, assetId)
    if (!found || found.asset.name === name) return []
    const assets = getAllScriptAssets(found.script)
    const ofKind = assets.filter(({ kind, id }) => kind === found.asset.kind && !names.has(id))
    const looks = listRenamedLooks(ofKind, { former: found.asset.name, name }, assets)
    return [{ ...found, name }, ...looks.map(({ look, ...renamed }) => ({ ...found, asset: look, ...renamed }))]
  })
  const [first] = renamings
  if (!first) return document
  const script = renameScriptAssetsInShots(first.script, new Map(renamings.map(({ asset, name }) => [asset.id, name])))
  const scriptNode = { ...first.scriptNode, data: { ...first.scriptNode.data, script }, updatedAt: new Date().toISOString() }
  const windows = renamings.reduce<CanvasWindow[]>(
    (renamed, { asset, name }) => renameSourceImageWindows(renamed, asset, name),
    document.windows,
  )
  const renamed = { ...document, windows: windows.map((window) => (window.id === scriptWindowId ? scriptNode : window)) }
  return { ...renamed, windows: renamed.windows.map((window) => followNewWords(window, scriptWindowId, document, renamed)) }
}

/** What a clip was ordered with of its shot's words is compared with what they are now. */
function followNewWords(window: CanvasWindow, scriptWindowId: string, before: CanvasDocument, after: CanvasDocument): CanvasWindow {
  const data = asNode(window, 'video-generation')?.data
  if (data?.sourceScriptWindowId !== scriptWindowId) return window
  const [was, is] = [before, after].map((document) => readOrderSources(data, document))
  const orders = (['generatedOrder', 'generationOrder'] as const).flatMap((field) => {
    const order = readStoredOrder(data[field])
    const fitting = Object.entries({ ...is }).filter(([part]) => isEqual(Object(order)[part], Object(was)[part]))
    return order ? [[field, { ...order, ...Object.fromEntries(fitting) }]] : []
  })
  return orders.length > 0 ? { ...window, data: { ...data, ...Object.fromEntries(orders) } } : window
}

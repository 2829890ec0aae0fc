import type { CanvasDocument, CanvasWindow } from '#schema/canvas/canvas-document'
import { mapGeneratedScripts, unlessScriptIsDamaged } from '#schema/canvas/script-shots'
import { renameInStoryboard } from '#schema/canvas/storyboard-names'
import { listRenamedLooks } from '#schema/scripts/assets/character-forms'
import { findScriptAsset } from '../materialization/script-asset-links'
import { getAllScriptAssets, getLinkedEntityId } from '../script-state/script-assets'
import { renameSourceImageWindows } from './asset-edits'

export const renameScriptAssetOnCanvas = (document: CanvasDocument, scriptWindowId: string, assetId: string, name: string) =>
  renameScriptAssetsOnCanvas(document, scriptWindowId, new Map([[assetId, name]]))

/** The canvas in which all storyboards call an asset of the World otherwise. */
export function renameWorldAssetOnCanvas(document: CanvasDocument, entityId: string, name: string): CanvasDocument {
  return [...mapGeneratedScripts(document.windows)].reduce((renamed, [scriptWindowId, script]) => {
    const assets = getAllScriptAssets(script).filter((asset) => getLinkedEntityId(asset) === entityId)
    const names = new Map(assets.map(({ id }) => [id, name]))
    return unlessScriptIsDamaged(renamed, () => renameScriptAssetsOnCanvas(renamed, scriptWindowId, names))
  }, document)
}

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
  if (renamings.length === 0) return document
  const windows = renamings.reduce<CanvasWindow[]>(
    (renamed, { asset, name }) => renameSourceImageWindows(renamed, asset, name),
    document.windows,
  )
  const newNames = new Map(renamings.map(({ asset, name }) => [asset.id, name]))
  const renamed = renameInStoryboard({ ...document, windows }, scriptWindowId, newNames)
  const updatedAt = new Date().toISOString()
  return { ...renamed, windows: renamed.windows.map((window) => (window.id === scriptWindowId ? { ...window, updatedAt } : window)) }
}

import { type GeneratedScript, type GeneratedScriptAsset, getLinkedEntityId } from '../production/generated-script'
import type { WorldBundle } from '../records/world'
import { listNamedAfter } from '../scripts/assets/character-forms'
import { getScriptAssetCandidates } from '../scripts/mentions/mention-candidates'
import { isScriptAssetSourceImageWindow } from './asset-windows'
import type { CanvasDocument, CanvasWindow } from './canvas-document'
import { asNode } from './node-data'
import { mapGeneratedScripts, unlessScriptIsDamaged } from './script-shots'
import { renameInStoryboard } from './storyboard-names'
import { lookUpWorldAsset } from './world-assets/canonical-data'

export const renameScriptAssetOnCanvas = (document: CanvasDocument, scriptWindowId: string, assetId: string, name: string) =>
  renameScriptAssetsOnCanvas(document, scriptWindowId, new Map([[assetId, name]]))

/** The canvas in which all storyboards call an asset of the World otherwise. */
export const renameWorldAssetOnCanvas = (document: CanvasDocument, entityId: string, name: string) =>
  renameInAllScripts(document, (asset) => (getLinkedEntityId(asset) === entityId ? name : undefined))

/** Whoever is called otherwise in the World, by whomever, is so in the storyboards, too. The very document when nobody is. */
export const followNamesOfWorld = (document: CanvasDocument, world: WorldBundle) =>
  renameInAllScripts(document, ({ kind: entityType, promotedEntityId: entityId, promotedWorldId }) => {
    const worldId = promotedWorldId || world.world.id
    return entityId ? lookUpWorldAsset({ worldId, entityType, entityId }, world)?.entityName : undefined
  })

function renameInAllScripts(document: CanvasDocument, readName: (asset: GeneratedScriptAsset) => string | undefined): CanvasDocument {
  const rename = (renamed: CanvasDocument, [scriptWindowId, script]: [string, GeneratedScript]) => {
    const names = getScriptAssetCandidates(script).flatMap((asset): [string, string][] => {
      const name = readName(asset)
      return name === undefined ? [] : [[asset.id, name]]
    })
    return renameScriptAssetsOnCanvas(renamed, scriptWindowId, new Map(names))
  }
  return [...mapGeneratedScripts(document.windows)].reduce(
    (renamed, script) => unlessScriptIsDamaged(renamed, () => rename(renamed, script)),
    document,
  )
}

/** The canvas in which assets of a script, by their ids, are called otherwise, with all that is named after them. No clip is out of date for a name. */
function renameScriptAssetsOnCanvas(document: CanvasDocument, scriptWindowId: string, names: ReadonlyMap<string, string>): CanvasDocument {
  const script = mapGeneratedScripts(document.windows).get(scriptWindowId)
  const assets = script ? getScriptAssetCandidates(script) : []
  const renamings = assets.flatMap((asset) => {
    const name = names.get(asset.id)
    if (name === undefined || name === asset.name) return []
    const ofKind = assets.filter(({ kind }) => kind === asset.kind)
    const others = listNamedAfter(ofKind, { former: asset.name, name }, assets).filter((other) => !names.has(other.asset.id))
    return [{ asset, name }, ...others]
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

/** The image nodes of older canvases carry their asset's name. World asset nodes follow their entity by themselves. */
function renameSourceImageWindows(windows: readonly CanvasWindow[], asset: GeneratedScriptAsset, name: string): CanvasWindow[] {
  return windows.map((window) => {
    if (!isScriptAssetSourceImageWindow(window, asset)) return window
    const target = asNode(window, 'image-generation')?.data.targetAsset
    return {
      ...window,
      title: name,
      data: { ...window.data, ...(target && { targetAsset: { ...target, name } }) },
      updatedAt: new Date().toISOString(),
    }
  })
}

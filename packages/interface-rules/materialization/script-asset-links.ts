/*
 * Finds an asset inside a script node, puts a changed one back, and derives the preparation status
 * of the whole script. Nothing is changed in place, so a caller has to store the returned script
 * itself.
 */
import type { CanvasDocument, CanvasWindow } from '#schema/canvas/canvas-document'
import { asNode, type ScriptData } from '#schema/canvas/node-data'
import type { GeneratedScript, GeneratedScriptAsset } from '#schema/production/generated-script'
import { getAllScriptAssets, isAssetGenerated, listUnreadyScriptAssets } from '../script-state/script-assets'

export interface FoundScriptAsset {
  scriptNode: CanvasWindow
  script: GeneratedScript
  asset: GeneratedScriptAsset
}

/**
 * Ids of any type are accepted because they are only compared; a wrong type finds nothing. The
 * result is undefined unless node, script and asset all exist.
 */
export function findScriptAsset(document: CanvasDocument, scriptWindowId: unknown, assetId: unknown): FoundScriptAsset | undefined {
  const scriptNode = document.windows.find(({ id }) => id === scriptWindowId)
  const script = asNode(scriptNode, 'script')?.data.script
  const asset = script && getAllScriptAssets(script).find(({ id }) => id === assetId)
  return scriptNode && script && asset && { scriptNode, script, asset }
}

/**
 * An asset whose id is in none of the three lists is not added.
 */
export function replaceScriptAsset(script: GeneratedScript, asset: GeneratedScriptAsset): GeneratedScript {
  const replace = (assets: GeneratedScriptAsset[]) => assets.map((other) => (other.id === asset.id ? asset : other))
  return { ...script, characters: replace(script.characters), scenes: replace(script.scenes), props: replace(script.props) }
}

/**
 * The order of the checks matters: one asset generating and one failed give "processing", not
 * "failed".
 */
export function getScriptAssetPreparationStatus(script: GeneratedScript): NonNullable<ScriptData['assetPreparationStatus']> {
  const assets = getAllScriptAssets(script)
  if (assets.length === 0) return 'idle'
  const isRunning = ({ generationStatus }: GeneratedScriptAsset) => generationStatus === 'queued' || generationStatus === 'generating'
  // A running status no longer counts once the asset has its image.
  if (assets.some((asset) => isRunning(asset) && !isAssetGenerated(asset))) return 'processing'
  if (listUnreadyScriptAssets(script).length === 0) return 'succeeded'
  return assets.some((asset) => asset.generationStatus === 'failed' || asset.generationError) ? 'failed' : 'idle'
}

import type { ScriptData } from '#schema/canvas/node-data'
import { DEFAULT_KIE_IMAGE_RESOLUTION } from '#schema/generation/resolutions'
import { type GeneratedScript, type GeneratedScriptAsset, getLinkedEntityId } from '#schema/production/generated-script'
import { type JsonRecord, toText } from '#schema/record-reading'
import { getScriptAssetCandidates as getAllScriptAssets } from '#schema/scripts/mentions/mention-candidates'
import { listShownAssets } from '#schema/scripts/shots/shown-assets'
import { type CurrentStyle, isWorldAssetGenerationStyleStale } from '#schema/worlds/style-snapshot'

export { getAllScriptAssets, getLinkedEntityId }

type GenerationStatus = GeneratedScriptAsset['generationStatus']

export const DEFAULT_SCRIPT_ASSET_BATCH_IMAGE_RESOLUTION = '2K'

export function isScriptSpreadsheetImport(script: GeneratedScript | undefined): boolean {
  return script?.shots.some((shot) => (shot.spreadsheetSource?.cells.length ?? 0) > 0) ?? false
}

/** A spreadsheet names no assets; they are known once a model has audited it. One that was never to be audited has those of its story. */
export function isScriptAssetInventoryReady({ script, spreadsheetAssetAuditStatus: audit }: ScriptData = {}): boolean {
  if (!script) return false
  const hasOwnAssets = audit === undefined && getAllScriptAssets(script).length > 0
  return audit === 'succeeded' || hasOwnAssets || !isScriptSpreadsheetImport(script)
}

export const isScriptAssetIdentityReady = (asset: GeneratedScriptAsset): boolean => toText(asset.promotedEntityId) !== ''

/** Ready to be used by a video: it is an entity of the world and has an image, wherever that came from. */
export function isAssetGenerated(asset: GeneratedScriptAsset): boolean {
  return isScriptAssetIdentityReady(asset) && (toText(asset.imageBlobHash) || toText(asset.imageUrl)) !== ''
}

/** Those whose picture the film needs and doesn't have. Whom no shot shows is drawn only when the user asks for it. */
export const getUngeneratedScriptAssets = (script: GeneratedScript) => listShownAssets(script).filter((asset) => !isAssetGenerated(asset))

/** Those that lack anything that the film needs. Who is only heard has a voice in the World. */
export function listUnreadyScriptAssets(script: GeneratedScript): GeneratedScriptAsset[] {
  const ungenerated = getUngeneratedScriptAssets(script)
  return getAllScriptAssets(script).filter((asset) => !isScriptAssetIdentityReady(asset) || ungenerated.includes(asset))
}

/** The very same script when the function gives every asset back. */
export function patchScriptAssets(script: GeneratedScript, patch: (asset: GeneratedScriptAsset) => GeneratedScriptAsset): GeneratedScript {
  const next = { characters: script.characters.map(patch), scenes: script.scenes.map(patch), props: script.props.map(patch) }
  const before = getAllScriptAssets(script)
  return getAllScriptAssets(next).every((asset, position) => asset === before[position]) ? script : { ...script, ...next }
}

export function patchScriptAssetById(script: GeneratedScript, assetId: string, patch: Partial<GeneratedScriptAsset>): GeneratedScript {
  return patchScriptAssets(script, (asset) => (asset.id === assetId ? { ...asset, ...patch } : asset))
}

export function preserveCanonicalScriptAssetGenerationStatus(status: GenerationStatus, hasCanonicalImage: boolean): GenerationStatus {
  return status === 'failed' && hasCanonicalImage ? 'complete' : status
}

/** An asset that is usable stays so when a new image fails. */
export function getScriptAssetGenerationFailurePatch(asset: GeneratedScriptAsset, error: string) {
  return { generationStatus: isAssetGenerated(asset) ? 'complete' : 'failed', generationError: error } as const
}

export function resolveScriptAssetImageResolution(ofScript: string | null | undefined, ofTask: string | null | undefined): string {
  return ofTask ?? ofScript ?? DEFAULT_KIE_IMAGE_RESOLUTION
}

/** The assets whose image was generated in another style than the world's present one. */
export function getScriptAssetStyleRefreshState(
  script: GeneratedScript,
  style: CurrentStyle | null | undefined,
  generationSourceByEntityId: ReadonlyMap<string, JsonRecord | null | undefined>,
): { staleAssets: GeneratedScriptAsset[]; staleAssetIds: string[] } {
  const staleAssets = getAllScriptAssets(script).filter((asset) => {
    const source = generationSourceByEntityId.get(getLinkedEntityId(asset) ?? '')
    return isAssetGenerated(asset) && source?.source !== 'local_import' && isWorldAssetGenerationStyleStale(source, style)
  })
  return { staleAssets, staleAssetIds: staleAssets.map(({ id }) => id) }
}

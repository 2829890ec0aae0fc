import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { ignoredCanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import {
  getImageGenerationTaskData,
  hasPendingAssetMaterialization,
  isGenerationRunning,
  restoreGeneratedImageAsset,
} from '#schema/canvas/generation-state/index'
import { asNode, type ImageGenerationData, type ScriptData } from '#schema/canvas/node-data'
import type { GeneratedScript } from '#schema/production/generated-script'
import type { WorldBundle } from '#schema/records/world'
import { findScriptAsset } from '#interface-rules/materialization/script-asset-links'
import { resolveScriptAssetCanonicalSnapshot } from '#schema/canvas/world-assets/canonical-snapshot'
import { syncScriptAssetsOnCanvas } from '#interface-rules/script-assets/canvas-sync'
import { getAllScriptAssets, getLinkedEntityId, isScriptSpreadsheetImport } from '#interface-rules/script-state/index'
import { scriptAssetMaterialization } from '../../asset-editor/materialization'
import { shouldRecoverScriptAssetImage } from '../../library/projects/should-recover-script-asset-image'
import { isReadAgain, queryClient } from '../../library/query-cache'
import { worldQueryKeys } from '../../library/worlds/world-query-keys'
import { readWorldAssetGenerations } from '../../nodes/frame/use-node-display'
import { isEditingWorld } from '../../workbench/editing/world-edits'
import { perEditor } from '../../workbench/features/per-editor'
import { assetPreparations } from './asset-preparations'
import { isScriptAssetPreparationActive } from './preparation-registry'
import { assetGroupTitles, prepareScriptAssetsOnCanvas, requireWorld } from './prepare-assets'

const READING_PAUSE_MS = 100

/** What follows by itself from the state of the canvas. A pass that starts work remembers the state, and starts it once. */
export const assetPasses = perEditor((editor) => {
  const preparedStates = new Set<string>()
  const recoveredImages = new Set<string>()
  const isPreparing = (windowId: string) => isScriptAssetPreparationActive(editor.get().project.id, windowId)

  let waiting: ReturnType<typeof setTimeout> | undefined

  function syncAssets() {
    const { activeWorld, activeWorldLoading, t } = editor.get()
    clearTimeout(waiting)
    // A new name is on the canvas before the page has read the World again, whose former one would take it back.
    if (activeWorld && (isEditingWorld() || isReadAgain(worldQueryKeys.detail(activeWorld.world.id)))) {
      waiting = setTimeout(() => editor.isOpen() && syncAssets(), READING_PAUSE_MS)
      return
    }
    const document = editor.documentRef.current
    // The cache has a changed world a moment before the editor, whose older one would take the change back.
    const world = activeWorld && (queryClient.getQueryData<WorldBundle>(worldQueryKeys.detail(activeWorld.world.id)) ?? activeWorld)
    const generations = readWorldAssetGenerations({ ...editor.get(), document, activeWorld: world })
    const known = world ?? (activeWorldLoading ? undefined : null)
    const surroundings = { world: known, generations, isPreparing, formatGroupTitle: assetGroupTitles(t) }
    const synced = syncScriptAssetsOnCanvas(document, surroundings)
    if (synced !== document) editor.saveDocument(synced, SYNC, { updateProjectModifiedAt: false })
  }

  /** The assets of a spreadsheet get their entities as soon as they are known. */
  function prepareImportedScripts(worldId: string) {
    for (const window of editor.documentRef.current.windows) {
      const data = asNode(window, 'script')?.data
      if (!data?.script || !isAuditedImport(data) || isPreparing(window.id)) continue
      const state = describeIdentities(window.id, worldId, data.script)
      if (preparedStates.has(state)) continue
      preparedStates.add(state)
      void assetPreparations(editor).run(window.id, async () => {
        const script = await prepareScriptAssetsOnCanvas(editor, window.id, worldId, 'spreadsheet_asset_audit')
        if (script) preparedStates.add(describeIdentities(window.id, worldId, script))
      })
    }
  }

  /** Images that were made but never reached their world. It buys nothing, and leaves alone what the queue is still seeing to. */
  function recoverImages(boundWorldId: string | null) {
    for (const window of editor.documentRef.current.windows) {
      const run = getImageGenerationTaskData(window)
      const worldId = run?.worldId ?? boundWorldId
      if (!run?.scriptAssetBinding || !worldId || isGenerationRunning(run) || hasPendingAssetMaterialization(run)) continue
      const key = `${window.id}:${worldId}:${run.imageBlobHash}`
      if (recoveredImages.has(key) || !shouldRecoverScriptAssetImage(run, asNode(window, 'world-asset')?.data.previewBlobHash)) continue
      recoveredImages.add(key)
      recoverImage(window, run, worldId).catch((error: unknown) => console.error('Script asset image recovery failed.', error))
    }
  }

  async function recoverImage(node: CanvasWindow, run: ImageGenerationData, worldId: string) {
    const world = await requireWorld(worldId)
    const { scriptWindowId, assetId } = run.scriptAssetBinding ?? {}
    const asset = editor.isOpen() ? findScriptAsset(editor.documentRef.current, scriptWindowId, assetId)?.asset : undefined
    const image = restoreGeneratedImageAsset(run)
    if (!asset || !image) return
    const entity = resolveScriptAssetCanonicalSnapshot(asset, world)
    // An entity that the user has deleted stays deleted.
    if (entity ? entity.hasImage : getLinkedEntityId(asset)) return
    const materialization = scriptAssetMaterialization(editor)
    await materialization.materializeScriptGeneratedImage(node, { ...run, worldId }, image, run.generationRunId, 'script_asset_recovery')
  }

  return { syncAssets, prepareImportedScripts, recoverImages }
})

const SYNC = ignoredCanvasHistoryCommit('system.world-reference-sync')

function isAuditedImport({ script, spreadsheetImportJob: job, ...data }: ScriptData): boolean {
  const isBusy = data.assetPreparationStatus === 'processing' || data.promptCompositionStatus === 'processing'
  if (!script || isBusy || data.spreadsheetAssetAuditStatus !== 'succeeded' || (job && job.status !== 'succeeded')) return false
  return isScriptSpreadsheetImport(script) && getAllScriptAssets(script).length > 0
}

/** Changes whenever an asset is added, removed, renamed, linked anew or given another node. */
function describeIdentities(windowId: string, worldId: string, script: GeneratedScript): string {
  const assets = getAllScriptAssets(script).map((asset) => [
    asset.id,
    asset.name,
    asset.promotedWorldId,
    getLinkedEntityId(asset),
    asset.worldAssetWindowId,
  ])
  return JSON.stringify([windowId, worldId, assets])
}

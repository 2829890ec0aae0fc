import { unrecordedUserCanvasCommit } from '#schema/canvas/canvas-history-commit'
import { getImageGenerationTaskData, readTaskStanding, withImageGenerationTaskData } from '#schema/canvas/generation-state/index'
import type { ImageGenerationData } from '#schema/canvas/node-data'
import type { CloudGenerationAccount } from '#schema/generation/cloud-account'
import { resolveAvailableCloudAssetImageModelId } from '#schema/generation/cloud-model-choice'
import type { GeneratedScript, GeneratedScriptAsset } from '#schema/production/generated-script'
import type { WorldAssetGenerationState, WorldBundle } from '#schema/records/world'
import { createScriptAssetProvenance } from '#interface-rules/materialization/script-asset'
import { createScriptAssetImageRun, type ScriptAssetImageOptions } from '#interface-rules/script-assets/asset-image-run'
import { findScriptAssetGenerationWindow } from '#schema/canvas/asset-windows'
import { listDueAssetImages } from '#interface-rules/script-assets/due-asset-images'
import { createEntityRequest, findAssetEntityId, linkPreparedAsset } from '#interface-rules/script-assets/prepare-identities'
import { resolveScriptGenerationSelection } from '#schema/canvas/generation-selection'
import {
  getScriptAssetGenerationFailurePatch,
  getUngeneratedScriptAssets,
  listUnreadyScriptAssets,
  patchScriptAssets,
} from '#interface-rules/script-state/index'
import { buildAssetGroups, findAssetCardById } from '#interface-rules/world-assets/index'
import { storeWorldAsset } from '../../asset-editor/materialization'
import { localizeUserError } from '../../foundation/errors'
import { appToast } from '../../foundation/toasts'
import { cloudGenerationAccountQueryKey } from '../../generation-controls'
import { isStoppedImageComing } from '../../generation-queue'
import { queryClient } from '../../library/query-cache'
import { listStoredWorldAssetGenerationStates } from '../../library/worlds/stored-worlds'
import { readWorldAssetGenerations } from '../../nodes/frame/use-node-display'
import type { CanvasEditor } from '../../workbench/editor/canvas-editor'
import { generationTaskSlot } from '../../workbench/features/generation-task-slot'
import { readScriptData, requireWorld, savePreparedAssets } from './prepare-assets'

export interface AssetImageBatch {
  scriptWindowId: string
  worldId: string
  assetIds: readonly string[]
  options: ScriptAssetImageOptions
}

/** Gives the assets their entities and nodes, and queues an image for each that the film shows and that has none. */
export async function runAssetImageBatch(editor: CanvasEditor, batch: AssetImageBatch, isCancelled: () => boolean): Promise<void> {
  const { bundle, entityIds, failures } = await provideEntities(editor, batch, isCancelled)
  const current = readScriptData(editor, batch.scriptWindowId)?.script
  if (!current) return
  const prepared = patchScriptAssets(current, (asset) => {
    const [entityId, failure] = [entityIds.get(asset.id), failures.get(asset.id)]
    if (entityId) return linkPreparedAsset(asset, bundle, entityId)
    return failure ? { ...asset, ...getScriptAssetGenerationFailurePatch(asset, failure) } : asset
  })
  const script = savePreparedAssets(editor, batch.scriptWindowId, prepared, bundle)
  if (!script || isCancelled()) return
  // The editor hears a moment later of what an agent has ordered.
  const worldAssetGenerationStates = await listStoredWorldAssetGenerationStates(batch.worldId)
  if (!isCancelled()) queueImages(editor, { ...batch, assetIds: [...entityIds.keys()] }, script, bundle, worldAssetGenerationStates)
}

/** Each fails on its own. An entity that exists is told nothing: the script knows less of it than the world does. */
async function provideEntities(editor: CanvasEditor, { scriptWindowId, worldId, assetIds }: AssetImageBatch, isCancelled: () => boolean) {
  let bundle = await requireWorld(worldId)
  const entityIds = new Map<string, string>()
  const failures = new Map<string, string>()
  const script = readScriptData(editor, scriptWindowId)?.script
  for (const asset of script ? listUnreadyScriptAssets(script) : []) {
    if (!assetIds.includes(asset.id) || isCancelled()) continue
    try {
      let entityId = findAssetEntityId(asset, bundle)
      if (!entityId) {
        const provenance = createScriptAssetProvenance('script_asset_preparation', scriptWindowId, asset)
        const result = await storeWorldAsset(createEntityRequest(asset, worldId, provenance))
        bundle = result.world
        entityId = result.entityId
      }
      entityIds.set(asset.id, entityId)
    } catch (error) {
      const message = localizeUserError(error, editor.get().t, 'common.errors.generationFailed')
      if (failures.size === 0 && editor.isOpen()) appToast.errorFrom(error, message)
      failures.set(asset.id, message)
    }
  }
  return { bundle, entityIds, failures }
}

function queueImages(
  editor: CanvasEditor,
  { scriptWindowId, assetIds, options }: AssetImageBatch,
  script: GeneratedScript,
  bundle: WorldBundle,
  worldAssetGenerationStates: readonly WorldAssetGenerationState[],
) {
  const { generationModeDefault, locale } = editor.get()
  const data = readScriptData(editor, scriptWindowId)
  const account = queryClient.getQueryData<CloudGenerationAccount>(cloudGenerationAccountQueryKey)
  const order = {
    ...options,
    scriptWindowId,
    generationMode: resolveScriptGenerationSelection(data, generationModeDefault).generationMode,
    generationModeSelectionSource: data?.generationModeSelectionSource ?? 'default',
    defaultCloudModelId: resolveAvailableCloudAssetImageModelId(account?.imageModels),
    locale: locale === 'zh' ? 'zh' : 'en',
  } as const
  const document = editor.documentRef.current
  const generations = readWorldAssetGenerations({ ...editor.get(), document, worldAssetGenerationStates })
  const cards = buildAssetGroups(bundle)
  const runs = new Map<string, ImageGenerationData>()
  const paidWindowIds: string[] = []
  const assets = getUngeneratedScriptAssets(script).filter(({ id }) => assetIds.includes(id))
  for (const due of listDueAssetImages(assets, { scriptWindowId, windows: document.windows, bundle, generations })) {
    const { asset, previous, paidWindowId } = due
    const { worldAssetWindowId: windowId } = asset
    const card = findAssetCardById(cards[asset.kind], asset.promotedEntityId)
    if (paidWindowId) paidWindowIds.push(paidWindowId)
    else if (windowId && isStoppedImageComing(editor, windowId)) paidWindowIds.push(windowId)
    else if (card && windowId) runs.set(windowId, createScriptAssetImageRun({ asset, card, windowId, previous }, order))
  }
  const updatedAt = new Date().toISOString()
  const windows = document.windows.map((window) => {
    const run = runs.get(window.id)
    return run ? { ...withImageGenerationTaskData(window, run), updatedAt } : window
  })
  if (runs.size > 0) editor.saveDocument({ ...document, windows }, unrecordedUserCanvasCommit('generation.start'))
  for (const windowId of paidWindowIds) generationTaskSlot.of(editor)?.retryGenerationTask({ kind: 'image', windowId })
  const isUnclear = (asset: GeneratedScriptAsset) =>
    readTaskStanding(getImageGenerationTaskData(findScriptAssetGenerationWindow(document.windows, scriptWindowId, asset)) ?? {}) ===
    'unclear'
  if (runs.size > 0 || paidWindowIds.length > 0 || !editor.isOpen()) return
  // Otherwise the button would seem to do nothing.
  const { t } = editor.get()
  if (assets.some(isUnclear)) appToast.warning(t('canvas.scriptAssets.unclearPictures'))
  else if (assets.length > 0) appToast.info(t('canvas.nodeTopBar.disabled.assetGenerationActive'))
}

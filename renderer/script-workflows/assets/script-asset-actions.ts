/*
 * Orders pictures for those assets of a script that aren't ready yet. An order passes several
 * gates, each of which may end it: the script's state must allow it, the options must be settled,
 * a world must be bound and the script must still be there. Only then are the assets listed and
 * handed as one batch to the editor's preparations, which also supply the cancel function. World
 * and script are read after the waits, because both can change while the cloud or the user is
 * answering.
 */
import type { CloudGenerationAccount } from '#schema/generation/cloud-account'
import { resolveAvailableCloudAssetImageModelId } from '#schema/generation/cloud-model-choice'
import type { ScriptAssetImageOptions } from '#interface-rules/script-assets/asset-image-run'
import { resolveScriptGenerationSelection } from '#schema/canvas/generation-selection'
import {
  DEFAULT_SCRIPT_ASSET_BATCH_IMAGE_RESOLUTION,
  getScriptWorkflowActionState,
  listUnreadyScriptAssets,
} from '#interface-rules/script-state/index'
import { localizeUserError } from '../../foundation/errors'
import { appToast } from '../../foundation/toasts'
import { cloudGenerationAccountQueryKey } from '../../generation-controls'
import { queryClient } from '../../library/query-cache'
import { perEditor } from '../../workbench/features/per-editor'
import { worldAccessSlot } from '../../workbench/features/workbench-slots'
import { runAssetImageBatch } from './asset-image-batch'
import { assetPreparations } from './asset-preparations'
import { isScriptAssetPreparationActive } from './preparation-registry'
import { readScriptData } from './prepare-assets'

/** Has the pictures of a script's assets made. None of these rejects. */
export const scriptAssetActions = perEditor((editor) => {
  // A function and not a value, since the world can be bound while an order waits; a value taken
  // at the start would miss the world just chosen.
  const boundWorldId = () => editor.get().project.activeWorldId

  function canGenerateAll(windowId: string): boolean {
    const isPreparing = isScriptAssetPreparationActive(editor.get().project.id, windowId)
    return getScriptWorkflowActionState(readScriptData(editor, windowId), isPreparing).canGenerateAllAssets
  }

  /** Nothing when the cloud has no model, of which the user has been told. */
  async function chooseOptions(windowId: string): Promise<ScriptAssetImageOptions | undefined> {
    const { t, generationModeDefault } = editor.get()
    const imageResolution = DEFAULT_SCRIPT_ASSET_BATCH_IMAGE_RESOLUTION
    // Outside cloud mode the account isn't fetched at all, so a cloud that doesn't answer can't
    // hold up such a run, and no model id is set.
    if (resolveScriptGenerationSelection(readScriptData(editor, windowId), generationModeDefault).generationMode !== 'cloud')
      return { imageResolution }
    try {
      // A missing account and an account with no available model both end as an empty list, and so
      // in the same message.
      const models = (await refetchAccount())?.imageModels.filter(({ available }) => available) ?? []
      if (models.length > 0) return { imageResolution, cloudModelId: resolveAvailableCloudAssetImageModelId(models) }
      if (editor.isOpen()) appToast.error(t('worlds.assetDialog.actions.generateImagePricingUnavailable'))
    } catch (error) {
      if (editor.isOpen()) appToast.errorFrom(error, localizeUserError(error, t, 'common.errors.generationFailed'))
    }
    return undefined
  }

  /** Asks for a world when the project has none. */
  async function requestGenerateAllScriptAssets(scriptWindowId: string): Promise<void> {
    if (!canGenerateAll(scriptWindowId)) return
    const options = await chooseOptions(scriptWindowId)
    if (!options || !editor.isOpen()) return
    // The dialog opens only when no world is bound. An empty slot gives undefined, which counts
    // like a refusal and ends the order.
    if (!boundWorldId() && !(await worldAccessSlot.of(editor)?.requestWorldSelect())) return
    const worldId = boundWorldId()
    const script = readScriptData(editor, scriptWindowId)?.script
    if (!worldId || !script) return
    // The ids are fixed here, after the last question to the user, so an asset that became ready
    // in the meantime isn't in the batch.
    const batch = { scriptWindowId, worldId, options, assetIds: listUnreadyScriptAssets(script).map(({ id }) => id) }
    await assetPreparations(editor).run(scriptWindowId, (isCancelled) => runAssetImageBatch(editor, batch, isCancelled))
  }

  return { requestGenerateAllScriptAssets, cancelScriptAssetPreparation: assetPreparations(editor).cancel }
})

/** The account that is known serves while the cloud doesn't answer. */
async function refetchAccount(): Promise<CloudGenerationAccount | undefined> {
  const known = queryClient.getQueryData<CloudGenerationAccount>(cloudGenerationAccountQueryKey)
  try {
    // Without the bridge the fetched value is undefined; `setQueryData` then stores nothing and
    // returns undefined, so the known account stays cached and is used.
    return (
      queryClient.setQueryData<CloudGenerationAccount>(
        cloudGenerationAccountQueryKey,
        await window.tovan?.capabilities.getCloudGenerationAccount(),
      ) ?? known
    )
  } catch (error) {
    // Only a failure with nothing cached goes on to `chooseOptions`, which shows it as a toast.
    if (!known) throw error
    return known
  }
}

/*
 * Changes the name or the picture of one script asset at the user's wish. Both actions first look
 * the asset up on the open canvas, end quietly when it isn't there, and then take one of two ways:
 * through the project's world, or in the script on the canvas alone. A draft that belongs to the
 * asset is updated last and isn't waited for, so its failure is logged and doesn't undo the
 * change.
 */
import { recordedCanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import { createId } from '#schema/canvas/create-id'
import type { ImageGenerationData } from '#schema/canvas/node-data'
import { trimEntityName } from '#schema/entity-names'
import type { GeneratedScriptAsset } from '#schema/production/generated-script'
import type { StoredAsset } from '#schema/records/stored-asset'
import { createScriptAssetProvenance } from '#interface-rules/materialization/script-asset'
import { findScriptAsset, getScriptAssetPreparationStatus } from '#interface-rules/materialization/script-asset-links'
import { createEntityRequest } from '#interface-rules/script-assets/prepare-identities'
import { renameScriptAssetOnCanvas } from '#schema/canvas/renamed-assets'
import { getLinkedEntityId, patchScriptAssetById } from '#interface-rules/script-state/index'
import { completeWorldAsset, scriptAssetMaterialization } from '../../asset-editor/materialization'
import { updateStoredDraftAsset } from '../../library/worlds/stored-draft-assets'
import { UPDATE_STORED_ASSET } from '../../library/worlds/stored-worlds'
import { editWorld } from '../../workbench/editing/world-edits'
import type { CanvasEditor } from '../../workbench/editor/canvas-editor'

/**
 * A closed editor counts as an asset that isn't found, so callers need a single test for both
 * cases.
 */
const findAsset = (editor: CanvasEditor, scriptWindowId: string, assetId: string) =>
  editor.isOpen() ? findScriptAsset(editor.documentRef.current, scriptWindowId, assetId) : undefined

/** Together with its entity in the project's world, as one undo step. Rejects when the world refuses the name, and then changes nothing. */
export async function renameScriptAsset(editor: CanvasEditor, scriptWindowId: string, assetId: string, newName: string): Promise<void> {
  // The trimmed name is what gets compared: " Mia " for an asset called "Mia" changes nothing, and
  // a name of blanks ends here too.
  const name = trimEntityName(newName)
  const before = findAsset(editor, scriptWindowId, assetId)?.asset
  if (!before || !name || name === before.name) return
  const { kind } = before
  const worldId = editor.get().project.activeWorldId
  const entityId = getLinkedEntityId(before)
  // An asset without a `promotedWorldId` is taken to belong to the active world. One promoted to
  // world A while B is active is renamed on the canvas only, since its entity isn't in the world
  // being edited.
  if (worldId && entityId && (before.promotedWorldId ?? worldId) === worldId) {
    await editWorld<unknown>(editor, { worldId, kind, id: entityId }, () => UPDATE_STORED_ASSET[kind](entityId, { name }), {
      screen: scriptWindowId,
    })
  } else {
    const renamed = renameScriptAssetOnCanvas(editor.documentRef.current, scriptWindowId, assetId, name)
    editor.saveDocument(renamed, recordedCanvasHistoryCommit('script.update', { screen: scriptWindowId }))
  }
  // Reached only when the world has taken the name; a rejection above leaves the draft with its
  // old label.
  updateDraft(before, { label: name }, 'Failed to sync draft asset label after script asset rename.')
}

/** Makes a picture of the user's the asset's image; its texts stay. Rejects when the world doesn't take it. */
export async function replaceScriptAssetImage(
  editor: CanvasEditor,
  scriptWindowId: string,
  assetId: string,
  file: StoredAsset,
): Promise<void> {
  const asset = findAsset(editor, scriptWindowId, assetId)?.asset
  const worldId = editor.get().project.activeWorldId
  if (!asset) return
  if (!worldId) return keepImageInScript(editor, scriptWindowId, asset, file)
  const { blobHash, mimeType, sizeBytes, fileName, previewUrl } = file
  const entityId = getLinkedEntityId(asset)
  // Kept as a function because `editWorld` has to start the work itself; it runs directly when
  // there is no linked entity that an edit could name.
  const complete = () =>
    completeWorldAsset({
      ...createEntityRequest(asset, worldId, { ...createScriptAssetProvenance('script_asset_upload', scriptWindowId, asset), fileName }),
      ...{ entityId, blobHash, label: asset.name, mimeType, sizeBytes },
      imageVersion: { source: 'uploaded', description: asset.summary, basePrompt: asset.imagePrompt },
    })
  const edited = entityId && { worldId, kind: asset.kind, id: entityId }
  const result = await (edited ? editWorld(editor, edited, complete, { screen: scriptWindowId }) : complete())
  // The world has the picture by now. A closed editor only means that canvas and draft aren't
  // brought up to date.
  if (!editor.isOpen()) return
  // `?? undefined` turns null into undefined, the form in which the canvas side gets absent
  // values.
  const assetFile = { blobHash, previewUrl: previewUrl ?? undefined, mimeType: mimeType ?? undefined, sizeBytes }
  scriptAssetMaterialization(editor).commitUploadedScriptWorldAsset({ scriptWindowId, assetId, assetFile, result })
  updateDraft(asset, { status: 'dismissed' }, 'Failed to dismiss a legacy script World draft after upload.')
}

/** Without a world the asset has its picture, but no video can use it yet. */
function keepImageInScript(editor: CanvasEditor, scriptWindowId: string, asset: GeneratedScriptAsset, file: StoredAsset) {
  // Looked up again for the script around the asset, which the patch below needs as a whole.
  const found = findAsset(editor, scriptWindowId, asset.id)
  if (!found) return
  // Both writes below carry this one commit with its transaction id, so the picture's window and
  // the script belong to the same undo step.
  const commit = recordedCanvasHistoryCommit('script.update', { screen: scriptWindowId, transactionId: createId('history') })
  // `generationError` is set to undefined on purpose: it clears the message of an earlier failed
  // attempt.
  const image = { imageBlobHash: file.blobHash, imageUrl: file.previewUrl ?? undefined, generationError: undefined }
  if (asset.imageWindowId) {
    const shown: ImageGenerationData = {
      ...image,
      ...{ status: 'complete', completedAt: new Date().toISOString(), assetStoreError: undefined },
      ...{ imageMimeType: file.mimeType ?? undefined, imageSizeBytes: file.sizeBytes, imageAssetFilePath: file.filePath },
    }
    editor.updateImageGenerationTaskData(asset.imageWindowId, shown, commit)
  }
  const script = patchScriptAssetById(found.script, asset.id, { ...image, generationStatus: 'complete' })
  // Worked out from the patched script, so that the picture just added already counts.
  const assetPreparationStatus = getScriptAssetPreparationStatus(script)
  editor.updateScriptNodeScript(scriptWindowId, script, { assetPreparationStatus }, commit)
}

function updateDraft({ draftAssetId }: GeneratedScriptAsset, patch: Parameters<typeof updateStoredDraftAsset>[1], warning: string) {
  // The catch is needed because nobody awaits this promise; without it a failure would be an
  // unhandled rejection.
  if (draftAssetId) updateStoredDraftAsset(draftAssetId, patch).catch((error: unknown) => console.warn(warning, error))
}

import { recordedCanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import type { ImageGenerationData } from '#schema/canvas/node-data'
import { trimEntityName } from '#schema/entity-names'
import type { GeneratedScriptAsset } from '#schema/production/generated-script'
import type { StoredAsset } from '#schema/records/stored-asset'
import { createScriptAssetProvenance } from '#interface-rules/materialization/script-asset'
import { findScriptAsset, getScriptAssetPreparationStatus } from '#interface-rules/materialization/script-asset-links'
import { createEntityRequest } from '#interface-rules/script-assets/prepare-identities'
import { renameScriptAssetOnCanvas } from '#interface-rules/script-assets/renamed-asset'
import { getLinkedEntityId, patchScriptAssetById } from '#interface-rules/script-state/index'
import { completeWorldAsset, scriptAssetMaterialization } from '../../asset-editor/materialization'
import { queryClient } from '../../library/query-cache'
import { updateStoredDraftAsset } from '../../library/worlds/stored-draft-assets'
import { updateStoredCharacter, updateStoredProp, updateStoredScene } from '../../library/worlds/stored-worlds'
import { invalidateWorld, showEntityName } from '../../library/worlds/world-cache'
import type { CanvasEditor } from '../../workbench/editor/canvas-editor'

const UPDATE_ENTITY = { character: updateStoredCharacter, scene: updateStoredScene, prop: updateStoredProp }

const findAsset = (editor: CanvasEditor, scriptWindowId: string, assetId: string) =>
  editor.isOpen() ? findScriptAsset(editor.documentRef.current, scriptWindowId, assetId) : undefined

/**
 * Together with its entity in the project's world, as one undo step. Rejects when the world refuses the name, and then changes nothing.
 */
export async function renameScriptAsset(editor: CanvasEditor, scriptWindowId: string, assetId: string, newName: string): Promise<void> {
  const name = trimEntityName(newName)
  const before = findAsset(editor, scriptWindowId, assetId)?.asset
  if (!before || !name || name === before.name) return
  await renameEntity(editor, before, name)
  if (!editor.isOpen()) return
  noteRenaming(scriptWindowId, assetId, before.name, name)
  const renamed = renameScriptAssetOnCanvas(editor.documentRef.current, scriptWindowId, assetId, name)
  editor.saveDocument(renamed, recordedCanvasHistoryCommit('script.update', { screen: scriptWindowId }))
  updateDraft(before, { label: name }, 'Failed to sync draft asset label after script asset rename.')
}

/** What the user has called the assets that they renamed, before and after. */
const renamings = new Map<string, { scriptWindowId: string; assetId: string; names: Set<string> }>()

function noteRenaming(scriptWindowId: string, assetId: string, ...names: [former: string, name: string]): void {
  const key = JSON.stringify([scriptWindowId, assetId])
  const known = renamings.get(key)?.names ?? []
  renamings.set(key, { scriptWindowId, assetId, names: new Set([...known, ...names]) })
}

/**
 * The World isn't in the canvas, and follows when a renaming there is undone or redone. Names that come back in any other way, such as with an
 * earlier storyboard, change nothing in the World: there they follow.
 */
export function followUndoneRenamings(editor: CanvasEditor): void {
  const { undo, redo, undoOnScreen, redoOnScreen } = editor
  function follow<Result>(step: () => Result): Result {
    const before = editor.documentRef.current
    const result = step()
    for (const { scriptWindowId, assetId, names } of renamings.values()) {
      const former = findScriptAsset(before, scriptWindowId, assetId)?.asset
      const asset = findAsset(editor, scriptWindowId, assetId)?.asset
      if (former && asset && asset.name !== former.name && names.has(former.name) && names.has(asset.name)) tellWorld(editor, asset)
    }
    return result
  }
  editor.undo = () => follow(undo)
  editor.redo = () => follow(redo)
  editor.undoOnScreen = (windowId) => follow(() => undoOnScreen(windowId))
  editor.redoOnScreen = (windowId) => follow(() => redoOnScreen(windowId))
}

function tellWorld(editor: CanvasEditor, asset: GeneratedScriptAsset): void {
  const worldId = editor.get().project.activeWorldId
  const entityId = getLinkedEntityId(asset)
  // Until the store has answered, the World would give the asset its former name back.
  if (worldId && entityId) showEntityName(queryClient, worldId, asset.kind, entityId, asset.name)
  renameEntity(editor, asset, asset.name).catch((error: unknown) => console.warn('The World kept a name.', error))
}

async function renameEntity(editor: CanvasEditor, asset: GeneratedScriptAsset, name: string) {
  const worldId = editor.get().project.activeWorldId
  const entityId = getLinkedEntityId(asset)
  if (!worldId || !entityId || (asset.promotedWorldId ?? worldId) !== worldId) return
  try {
    await UPDATE_ENTITY[asset.kind](entityId, { name })
    showEntityName(queryClient, worldId, asset.kind, entityId, name)
  } finally {
    invalidateWorld(queryClient, worldId)
  }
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
  const result = await completeWorldAsset({
    ...createEntityRequest(asset, worldId, { ...createScriptAssetProvenance('script_asset_upload', scriptWindowId, asset), fileName }),
    ...{ entityId: getLinkedEntityId(asset), blobHash, label: asset.name, mimeType, sizeBytes },
    imageVersion: { source: 'uploaded', description: asset.summary, basePrompt: asset.imagePrompt },
  })
  if (!editor.isOpen()) return
  const assetFile = { blobHash, previewUrl: previewUrl ?? undefined, mimeType: mimeType ?? undefined, sizeBytes }
  scriptAssetMaterialization(editor).commitUploadedScriptWorldAsset({ scriptWindowId, assetId, assetFile, result })
  updateDraft(asset, { status: 'dismissed' }, 'Failed to dismiss a legacy script World draft after upload.')
}

/** Without a world the asset has its picture, but no video can use it yet. */
function keepImageInScript(editor: CanvasEditor, scriptWindowId: string, asset: GeneratedScriptAsset, file: StoredAsset) {
  const found = findAsset(editor, scriptWindowId, asset.id)
  if (!found) return
  const image = { imageBlobHash: file.blobHash, imageUrl: file.previewUrl ?? undefined, generationError: undefined }
  if (asset.imageWindowId) {
    editor.updateImageGenerationTaskData(asset.imageWindowId, {
      ...image,
      ...{ status: 'complete', completedAt: new Date().toISOString(), assetStoreError: undefined },
      ...{ imageMimeType: file.mimeType ?? undefined, imageSizeBytes: file.sizeBytes, imageAssetFilePath: file.filePath },
    } satisfies ImageGenerationData)
  }
  const script = patchScriptAssetById(found.script, asset.id, { ...image, generationStatus: 'complete' })
  editor.updateScriptNodeScriptWithoutHistory(scriptWindowId, script, { assetPreparationStatus: getScriptAssetPreparationStatus(script) })
}

function updateDraft({ draftAssetId }: GeneratedScriptAsset, patch: Parameters<typeof updateStoredDraftAsset>[1], warning: string) {
  if (draftAssetId) updateStoredDraftAsset(draftAssetId, patch).catch((error: unknown) => console.warn(warning, error))
}

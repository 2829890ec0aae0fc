/*
 * Stores a picture that was cropped or erased locally and puts it on the canvas. A crop is first
 * turned into the general result shape, and from there both operations take one path: the file is
 * stored, a generation source describes the edit, and a media version is built from the two. The
 * save mode then decides whether the version goes to a new copy of the node or becomes the edited
 * node's active version. A failure rejects the returned promise, and the success toast comes only
 * after the last step.
 */
import { createTovanAssetUrl } from '#schema/blob-hash'
import type { ImageGenerationData } from '#schema/canvas/node-data'
import type { ImageRect, ImageSize } from '#schema/generation/image-edit-layout'
import { createImageEditFileName } from '#schema/generation/image-edit-results'
import { CANVAS_IMAGE_ERASE_PROMPT } from '#schema/generation/image-edits'
import { getClosestImportedMediaAspectRatioId } from '#schema/generation/media-aspect-ratios'
import { setFields } from '#schema/production/set-fields'
import type { JsonRecord } from '#schema/record-reading'
import { createDerivedImageFields } from '#interface-rules/image-editing/edit-runs'
import { appToast } from '../foundation/toasts'
import type { CanvasEditor } from '../workbench/editor/canvas-editor'
import { type EditSubject, openEditedNode, type SaveMode } from './edited-node'
import { sizeOf } from './results/drawing'
import { storeEditFile } from './results/edit-files'

/** A picture that was made here, without a model. */
interface LocalEditResult {
  operation: 'crop' | 'erase'
  png: Blob
  size: ImageSize
  /** What its generation source says beyond what all of them do. */
  details: JsonRecord
}

export interface CropOutput {
  png: Blob
  crop: ImageRect
  sourceSize: ImageSize
}

export function commitImageCrop(editor: CanvasEditor, subject: EditSubject, { png, crop, sourceSize }: CropOutput, mode: SaveMode) {
  // The new picture takes its size from the crop rectangle, not from the source: cutting 800 by
  // 600 out of 4000 by 3000 records 800 by 600, while the source's size survives only in these
  // details.
  const details = { sourceWidth: sourceSize.width, sourceHeight: sourceSize.height, crop }
  return commitLocalEdit(editor, subject, { operation: 'crop', png, size: sizeOf(crop), details }, mode)
}

export async function commitLocalEdit(editor: CanvasEditor, subject: EditSubject, result: LocalEditResult, mode: SaveMode): Promise<void> {
  const { t, project } = editor.get()
  const { operation, png, size } = result
  const { windowId, blobHash: sourceBlobHash } = subject
  const node = openEditedNode(editor, 'image', subject)
  // The details are spread first, so a key in them can't override the fixed fields below.
  const generationSource = {
    ...result.details,
    source: 'canvas_image_editor',
    operation,
    sourceBlobHash,
    editedAt: new Date().toISOString(),
  }
  // The version and the node data both need the hash, path and creation time that storing returns,
  // so this has to finish first.
  const file = await storeEditFile(node.store, { image: png, size, fileName: createImageEditFileName(operation), generationSource })
  const { blobHash, mimeType, sizeBytes, filePath, createdAt } = file
  const renderedAspectRatioId = getClosestImportedMediaAspectRatioId(size.width, size.height, 'image')
  const shown = { renderedAspectRatioId, completedAt: createdAt, generationSource }
  // The holder is the edited node or its new copy. Only the edited node passes on its canvas role;
  // a copy's snapshot gets undefined there.
  const storeVersion = (holderId: string) =>
    node.store.upsertCanvasMediaVersion({
      ...{ projectId: project.id, windowId: holderId, mediaKind: 'image', source: 'edited', blobHash, mimeType, sizeBytes, createdAt },
      ...size,
      generationSnapshot: setFields({
        ...{ ...shown, assetFilePath: filePath, editOperation: operation, sourceBlobHash },
        canvasRole: holderId === windowId ? node.read().data.canvasRole : undefined,
      }),
    })

  if (mode === 'copy') {
    const { prompt, generationMode, generationModeSelectionSource, imageResolution } = node.read().data
    // Later spreads win over earlier ones. An erase replaces the prompt with the fixed erase
    // prompt, while a crop keeps the node's own.
    const data = setFields<ImageGenerationData>({
      ...shown,
      ...createDerivedImageFields(windowId, operation),
      ...{ generationMode, generationModeSelectionSource, imageResolution },
      prompt: operation === 'erase' ? CANVAS_IMAGE_ERASE_PROMPT : prompt,
      aspectRatioId: renderedAspectRatioId,
      status: 'complete',
      imageUrl: createTovanAssetUrl(blobHash),
      imageBlobHash: blobHash,
      imageMimeType: mimeType ?? undefined,
      imageSizeBytes: sizeBytes,
      imageAssetFilePath: filePath,
      imageWidth: size.width,
      imageHeight: size.height,
    })
    // The copy is created first, because its id is what the version is stored under.
    await storeVersion(node.createCopy(t(`canvas.imageEditor.actions.${operation}`), data))
    appToast.success(t('canvas.imageEditor.copySaveSuccess'))
    return
  }

  // Must come before the new version is stored: the catch below needs this version's id to go back
  // to.
  const original = await node.keepOriginal()
  const version = await storeVersion(windowId)
  try {
    await editor.activateMediaVersion(version)
  } catch (error) {
    // Storing has made the new version the current one, which the node doesn't show.
    await node.store.activateCanvasMediaVersion({ projectId: project.id, windowId, versionId: original.id }).catch(() => undefined)
    // The activation error is passed on, and the success toast is skipped. A failure while going
    // back is swallowed above, so it can't take this error's place.
    throw error
  }
  appToast.success(t('canvas.imageEditor.saveSuccess'))
}

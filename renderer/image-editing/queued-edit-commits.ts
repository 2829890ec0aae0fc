import type { ImageSize } from '#schema/generation/image-edit-layout'
import { createImageEditFileName } from '#schema/generation/image-edit-results'
import type {
  CanvasImageGeneratedEditGenerationSource,
  CanvasImageUpscaleGenerationSource,
  ImageEdit,
  ImageEditSource,
} from '#schema/generation/image-edits'
import type { GenerationMode } from '#schema/generation/media-requests'
import {
  createImageEditCopyData,
  createImageEditInPlacePatch,
  createImageEditSource,
  resolveImageEditMode,
} from '#interface-rules/image-editing/edit-runs'
import { createVideoUpscaleCopyData, createVideoUpscalePatch, type MeasuredVideo } from '#interface-rules/image-editing/video-upscale-order'
import { appToast } from '../foundation/toasts'
import type { CanvasEditor } from '../workbench/editor/canvas-editor'
import { type EditSubject, openEditedNode, type SaveMode } from './edited-node'
import { commitLocalEdit } from './local-edit-commits'
import { encodePng } from './results/drawing'
import { storeEditFile } from './results/edit-files'
import { findSharpestSource } from './results/find-sharpest-source'
import { renderUprightInput } from './results/render-edit-images'
import { tryUniformBackgroundErase } from './results/uniform-background-erase'

/** What every dialog hands over whose edit needs a model. */
export interface ImageEditOrder {
  subject: EditSubject
  sourceSize: ImageSize
  generationMode: GenerationMode
  /** Nothing can be ordered, only done here. */
  lacksKey?: boolean
  mode: SaveMode
}

type WholeImageEdit = Omit<CanvasImageUpscaleGenerationSource, keyof ImageEditSource> | { operation: 'removeBackground' }

type MaskedEdit = Omit<CanvasImageGeneratedEditGenerationSource, keyof ImageEditSource | 'inputBlobHash' | 'maskBlobHash'>

interface MaskedEditImages {
  maskBlob: Blob
  /** Where the model gets another picture than the node's. */
  inputBlob: Blob | undefined
}

/** An upscale, or the removal of the background. */
export async function commitWholeImageEdit(editor: CanvasEditor, order: ImageEditOrder, fields: WholeImageEdit, picture: Blob) {
  const { source, storeImage } = beginEdit(editor, order, fields.operation, order.sourceSize)
  const upright = await renderUprightInput(picture)
  await queueImageEdit(editor, order, { ...source, ...fields, ...(upright && { inputBlobHash: await storeImage('input', upright) }) })
}

/** A local edit, an erase or an outpaint. */
export async function commitMaskedEdit(editor: CanvasEditor, order: ImageEditOrder, fields: MaskedEdit, images: MaskedEditImages) {
  const { operation } = fields
  const size = { width: fields.outputWidth, height: fields.outputHeight }
  const { source, storeImage } = beginEdit(editor, order, operation, size)
  const maskBlobHash = await storeImage('mask', images.maskBlob)
  const inputBlobHash = images.inputBlob ? await storeImage('input', images.inputBlob) : source.sourceBlobHash
  const edit = { ...source, ...fields, maskBlobHash, inputBlobHash }
  // The input may have been compressed anew.
  const erased =
    operation === 'erase' &&
    (await tryUniformBackgroundErase({ ...edit, inputBlobHash: await findSharpestSource(order.subject, order.sourceSize) }))
  if (!erased) return queueImageEdit(editor, order, edit)
  const details = { ...edit, uniformBackgroundErase: true }
  return commitLocalEdit(editor, order.subject, { operation, png: await encodePng(erased), size, details }, order.mode)
}

export async function commitVideoUpscale(
  editor: CanvasEditor,
  subject: EditSubject,
  video: MeasuredVideo,
  credits: number,
  mode: SaveMode,
) {
  const node = openEditedNode(editor, 'video', subject)
  const order = { video, credits, runId: crypto.randomUUID(), queuedAt: new Date().toISOString() }
  if (mode === 'copy') {
    node.createCopy(editor.get().t('mediaUpscale.videoTitle'), createVideoUpscaleCopyData(node.read(), order))
    return
  }
  await node.keepOriginal()
  node.queueRun(createVideoUpscalePatch(node.read(), order))
}

function beginEdit(editor: CanvasEditor, { subject, sourceSize }: ImageEditOrder, operation: ImageEdit['operation'], size: ImageSize) {
  const { store, read } = openEditedNode(editor, 'image', subject)
  const source = createImageEditSource(read(), subject.blobHash, sourceSize, crypto.randomUUID())
  const { sourceBlobHash, generationRunId } = source
  async function storeImage(role: 'mask' | 'input', image: Blob) {
    const generationSource = { source: 'canvas_image_editor_workspace', operation, role, sourceBlobHash, generationRunId }
    const fileName = createImageEditFileName(operation, role, image.type)
    return (await storeEditFile(store, { image, size, fileName, generationSource })).blobHash
  }
  return { source, storeImage }
}

async function queueImageEdit(editor: CanvasEditor, order: ImageEditOrder, edit: ImageEdit): Promise<void> {
  const { subject, generationMode, mode } = order
  const { t, generationModeDefault } = editor.get()
  if (order.lacksKey) throw new Error(t('canvas.prompt.errors.providerConfigMissing'))
  const node = openEditedNode(editor, 'image', subject)
  if (mode === 'save') await node.keepOriginal()
  const { data } = node.read()
  const modeFields = resolveImageEditMode(data, generationMode, generationModeDefault)
  const queuedAt = new Date().toISOString()
  if (mode === 'save') node.queueRun(createImageEditInPlacePatch(data, edit, modeFields, queuedAt))
  else node.createCopy(t(`canvas.imageEditor.actions.${edit.operation}`), createImageEditCopyData(data, edit, modeFields, queuedAt))
  appToast.success(t(`canvas.imageEditor.${edit.operation}.started`))
}

/*
 * Settles an image run that belongs to an asset found in a story. On success the image goes into
 * the world first and then into the document, together with the binding that leads back to the
 * asset. On failure only the asset's entry on its text node is marked, outside the undo history.
 */
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import type { ImageGenerationData } from '#schema/canvas/node-data'
import type { GeneratedImageAsset } from '#schema/generation/results'
import { patchExtractedAsset } from '#interface-rules/materialization/extracted-assets'
import {
  commitMaterializedTextWorldAsset,
  createTextAssetMaterialization,
  readWorldAssetBinding,
} from '#interface-rules/materialization/text-asset'
import { perEditor } from '../../workbench/features/per-editor'
import { completeWorldAsset } from './store-world-asset'

/** How the image runs of a story's extracted assets end. */
export const textAssetMaterialization = perEditor((editor) => ({
  /** Rejects when the image couldn't be written into the world. */
  async materializeTextWorldAssetGeneratedImage(
    node: CanvasWindow,
    generation: ImageGenerationData,
    image: GeneratedImageAsset,
    runId: string,
  ) {
    const { input, binding } = createTextAssetMaterialization(editor.documentRef.current, node, generation, image)
    const result = await completeWorldAsset(input)
    // The world has the image by now, so a closed editor only misses the canvas update.
    if (!editor.isOpen()) return
    const next = commitMaterializedTextWorldAsset(editor.documentRef.current, { windowId: node.id, runId, image }, binding, result)
    if (next) editor.saveDocument(next)
  },

  markTextWorldAssetGenerationFailed(generation: ImageGenerationData, message: string) {
    const binding = readWorldAssetBinding(generation)
    // A generation without a binding belongs to no story asset, so there is nothing to mark.
    if (!binding) return
    editor.updateWindowWithoutHistory(binding.sourceTextWindowId, (window) =>
      patchExtractedAsset(window, binding.candidateId, { preparationStatus: 'failed', preparationError: message }),
    )
  },
}))

/*
 * Carries an image from a script into the world and then onto the canvas, by one path for
 * generated images and another for uploaded ones. A generated image is stored in the world first,
 * and its result is used to commit the document. An uploaded one changes the document first and is
 * recorded with the world afterwards. Both end in the same save step, which also moves the
 * selection to the asset's node.
 */
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { derivedModuleGap } from '#schema/canvas/layout/layout-gaps'
import type { ImageGenerationData } from '#schema/canvas/node-data'
import type { GeneratedImageAsset } from '#schema/generation/results'
import { readString } from '#schema/record-reading'
import {
  commitMaterializedScriptWorldAsset,
  commitUploadedScriptAsset,
  createScriptAssetMaterialization,
  type ScriptAssetSource,
  type UploadedScriptAsset,
} from '#interface-rules/materialization/script-asset'
import type { ScriptAssetCommit } from '#interface-rules/materialization/script-asset-node'
import { nextTask } from '../../foundation/next-task'
import { updateStoredDraftAsset } from '../../library/worlds/stored-draft-assets'
import { upsertStoredWorldAssetGenerationState } from '../../library/worlds/stored-worlds'
import { createWorldAssetGenerationStateInput } from '../../library/worlds/world-asset-generation'
import { selectOnlyWindow } from '../../workbench/editor/editor-state'
import { perEditor } from '../../workbench/features/per-editor'
import { createNode } from '../../workbench/node-actions/new-node'
import { completeWorldAsset } from './store-world-asset'

/** Makes a script's asset one of the world's as soon as it has an image. */
export const scriptAssetMaterialization = perEditor((editor) => {
  function save({ document, reference, removedWindowId }: ScriptAssetCommit) {
    // Compared before the save, while the selection still refers to the document that has the
    // removed window. Selecting the reference node afterwards keeps the user on the same asset,
    // but only if the save went through.
    const wasSelected = removedWindowId === editor.get().selectedWindowId
    if (editor.saveDocument(document) && wasSelected) editor.set(selectOnlyWindow(reference.id))
  }

  return {
    /** Rejects when the image couldn't be written into the world. */
    async materializeScriptGeneratedImage(
      node: CanvasWindow,
      generation: ImageGenerationData,
      image: GeneratedImageAsset,
      runId: string | undefined,
      source?: ScriptAssetSource,
    ) {
      const binding = generation.scriptAssetBinding
      // The script holds only the entity's short description, which must not replace the entity's own texts.
      const result = await completeWorldAsset(createScriptAssetMaterialization(editor.documentRef.current, generation, image, source))
      // The world's new picture is drawn first, then its node.
      await nextTask()
      const run = { windowId: node.id, runId, image }
      // The document is read again here because it may have changed during the awaits above. When
      // the editor has closed meanwhile, only the canvas part is skipped; the world already has
      // the image.
      const commit = editor.isOpen() && commitMaterializedScriptWorldAsset(editor.documentRef.current, run, binding, result)
      if (commit) save(commit)
      const draftId = readString(binding, 'legacyDraftAssetId')
      if (!draftId) return
      // Not awaited: the image is stored by now, so a failure here is logged and must not make the
      // whole materialization reject.
      updateStoredDraftAsset(draftId, { status: 'dismissed' }).catch((error: unknown) =>
        console.warn('Failed to dismiss a legacy script World draft after materialization.', error),
      )
    },

    commitUploadedScriptWorldAsset(upload: UploadedScriptAsset) {
      const { moduleDefinitionMap, project } = editor.get()
      const definition = moduleDefinitionMap.get('world-asset')
      if (!definition) return
      const document = editor.documentRef.current
      // The node goes to the left of the given point, with its right edge one gap away. For
      // example, x 1000, a width of 300 and a gap of 40 give x 660.
      const commit = commitUploadedScriptAsset(document, upload, ({ x, y }) =>
        createNode(definition, { x: x - definition.defaultSize.width - derivedModuleGap, y }, document.windows),
      )
      if (!commit) return
      save(commit)
      const { id: windowId, data: asset } = commit.reference
      const state = createWorldAssetGenerationStateInput({ projectId: project.id, windowId, asset, imageGeneration: commit.generation })
      // No state means there is nothing to record, and the node that was just saved stays as it
      // is.
      if (!state) return
      upsertStoredWorldAssetGenerationState(state).catch((error: unknown) =>
        console.warn('[TovanStudio][worlds] recording an uploaded image failed', error),
      )
    },
  }
})

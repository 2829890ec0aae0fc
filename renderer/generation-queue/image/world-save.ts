import { type ImageRun, showResult, withImageResult } from '#schema/canvas/generation-run/index'
import { NO_FAILURE, restoreGeneratedImageAsset, retryAssetMaterialization } from '#schema/canvas/generation-state/index'
import type { CanvasNode, ImageGenerationData } from '#schema/canvas/node-data'
import type { GeneratedImageAsset } from '#schema/generation/results'
import { resolveWorldAssetCanonicalData } from '#schema/canvas/world-assets/canonical-data'
import { scriptAssetMaterialization, storeWorldAsset, textAssetMaterialization } from '../../asset-editor/materialization'
import { readTechnicalErrorMessage } from '../../foundation/errors'
import { upsertStoredWorldAssetGenerationState } from '../../library/worlds/stored-worlds'
import {
  createWorldAssetGenerationStateInput,
  reconcileWorldAssetGenerationWithCanonical,
} from '../../library/worlds/world-asset-generation'
import type { CanvasEditor } from '../../workbench/editor/canvas-editor'
import { findRecipient, isNodeGone, patchRun } from '../run-writes'

/** The commit completes the node. When it keeps failing, the node shows the image, and only the save is left to repeat. */
export async function saveImageToWorld(editor: CanvasEditor, run: ImageRun, image: GeneratedImageAsset): Promise<void> {
  let assetStoreError: string | undefined
  try {
    await retryAssetMaterialization(() => materializeBoundGeneratedImage(editor, run, image))
  } catch (error) {
    assetStoreError = readTechnicalErrorMessage(error) || 'asset_materialization_failed'
  }
  const finish = (ended: ImageRun) => ({ ...withImageResult(ended, image), assetStoreError, generationProviderStatus: 'succeeded' })
  if (!editor.isOpen() || isNodeGone(editor, run)) return tellWorldOfEnd(editor, run, finish(run))
  const current = findRecipient(editor, run)
  if (current) editor.updateWindowWithoutHistory(run.node.id, (node) => showResult(node, finish(current)))
}

/** Of an asset that shows another picture, one that nobody waits for any more joins the history. It is paid for. */
export async function keepImageInWorld(
  { data }: CanvasNode<'world-asset'>,
  { state }: ImageRun,
  image: GeneratedImageAsset,
): Promise<void> {
  const { worldId, entityType: kind, entityId, entityName: name } = data
  if (!worldId || !kind || !entityId || !name) return
  const { blobHash, mimeType, sizeBytes, generationSource } = image
  const imageVersion = { source: 'generated', generationPrompt: state.prompt, isCurrent: false } as const
  await storeWorldAsset({
    ...{ worldId, kind, entityId, name, reuseByName: false },
    ...{ blobHash, mimeType, sizeBytes, generationSource, imageVersion },
  })
}

/** `assetStoreError` stays until the save has succeeded, so that a restart in between finds it still pending. */
export async function runQueuedAssetMaterialization(editor: CanvasEditor, run: ImageRun): Promise<void> {
  const image = restoreGeneratedImageAsset(run.state)
  const now = new Date().toISOString()
  if (image) {
    patchRun(editor, run, { ...NO_FAILURE, status: 'generating', startedAt: now, completedAt: undefined, generationStage: 'storing' })
    return saveImageToWorld(editor, run, image)
  }
  const generationError = editor.get().t('common.errors.assetRecoveryUnavailable')
  patchRun(editor, run, { status: 'failed', failedAt: now, generationStage: 'failed', generationError })
}

/** True when the asset's world already holds the image of this very run. */
export function completeFromWorld(editor: CanvasEditor, { node, state }: ImageRun): boolean {
  const { activeWorld } = editor.get()
  const canonical = node.type === 'world-asset' && activeWorld && resolveWorldAssetCanonicalData(node.data, activeWorld)
  const running = { ...state, status: 'generating' as const, prompt: state.prompt ?? '' }
  const done = canonical && reconcileWorldAssetGenerationWithCanonical(running, canonical)
  return done && done !== running ? editor.updateWindowWithoutHistory(node.id, (window) => showResult(window, done)) : false
}

export function markBoundAssetFailed(editor: CanvasEditor, { state }: ImageRun, message: string): void {
  if (state.worldAssetBinding) textAssetMaterialization(editor).markTextWorldAssetGenerationFailed(state, message)
}

/** Of a run whose canvas can't tell it, since its project was left or its node deleted: the world's asset would look busy for good. */
export function tellWorldOfEnd(editor: CanvasEditor, { node, state }: ImageRun, end: ImageGenerationData): void {
  const imageGeneration = { ...state, ...end, status: end.status ?? 'failed', prompt: state.prompt ?? '' }
  const input = createWorldAssetGenerationStateInput({
    ...{ projectId: editor.get().project.id, windowId: node.id, asset: node.data },
    imageGeneration,
  })
  if (!input) return
  upsertStoredWorldAssetGenerationState(input).catch((error: unknown) =>
    console.warn('[TovanStudio][worlds] recording the end of an image of a left project failed', error),
  )
}

async function materializeBoundGeneratedImage(editor: CanvasEditor, { node, state, runId }: ImageRun, image: GeneratedImageAsset) {
  if (state.scriptAssetBinding) await scriptAssetMaterialization(editor).materializeScriptGeneratedImage(node, state, image, runId)
  else if (state.worldAssetBinding)
    await textAssetMaterialization(editor).materializeTextWorldAssetGeneratedImage(node, state, image, runId)
  else throw new Error('Generated image is not bound to a World asset.')
}

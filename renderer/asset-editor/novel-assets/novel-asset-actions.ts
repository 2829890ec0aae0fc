/*
 * Finds the assets of a story with a text model and turns chosen ones into world entities with
 * canvas nodes and queued images. Extraction writes the candidates onto the text node; preparation
 * then takes them by id, stores each in the world, and links it to a node. Progress is kept per
 * text node in feature state, while unclaimed extraction answers live in a map shared by all
 * editors. Since the user can edit or leave during any await, the code checks the editor and reads
 * the document anew afterwards.
 */
import { getImageGenerationTaskData, isGenerationRunning } from '#schema/canvas/generation-state/index'
import type { TextEditorData } from '#schema/canvas/node-data'
import { fingerprint } from '#schema/fingerprint'
import type { NovelAssetExtractionResult } from '#schema/generation/results'
import { parseWorldStyle } from '#schema/production/styles/world-style'
import {
  type ExtractedAsset,
  findExtractedAsset,
  findPaidAssetNode,
  patchExtractedAsset,
  resolveExtractedAssetStep,
} from '#interface-rules/materialization/extracted-assets'
import { createTextAssetPreparation, createTextAssetWorldImageGeneration } from '#interface-rules/materialization/text-asset'
import { createWorldAssetNodeData } from '#schema/canvas/world-assets/canonical-data'
import { createNovelAssetExtractionWorldContext } from '#schema/worlds/world-identity-context'
import { localizeUserError } from '../../foundation/errors'
import { createFeatureState, createNodeDialogState } from '../../workbench/features/feature-state'
import { generationTaskSlot } from '../../workbench/features/generation-task-slot'
import { perEditor } from '../../workbench/features/per-editor'
import { readNodeText } from '../../workbench/node-actions/change-node-text'
import { completeWorldAsset } from '../materialization/store-world-asset'
import { findAssetNodePlace } from './asset-node-place'

export interface NovelAssetWork {
  extracting?: boolean
  extractError?: string | undefined
  /**
   * The ids still to be done, the current one first. An empty or missing list means no preparation
   * is running.
   */
  preparingIds?: readonly string[]
}

export const novelAssetsDialog = createNodeDialogState()

/** By text node. It outlasts the dialog, as the work does. */
export const novelAssetWork = createFeatureState<Readonly<Record<string, NovelAssetWork>>>({})

/**
 * Sent with each request. The dialog's empty text names the same number, so the two must change
 * together.
 */
const MAX_CANDIDATES = 24

/** By request, the answers that are on no node yet: they are paid for, also when the user has left the project meanwhile. */
const extractions = new Map<string, Promise<NovelAssetExtractionResult>>()

export const novelAssetActions = perEditor((editor) => {
  // Reads the document at call time, so a lookup after an await sees the current windows.
  const findNode = (windowId: string | undefined) => editor.documentRef.current.windows.find(({ id }) => id === windowId)
  const workOf = (textId: string): NovelAssetWork => novelAssetWork.get(editor)[textId] ?? {}
  // Merges the patch into the node's entry, so extraction and preparation can report on the same
  // text without erasing each other's fields.
  const setWork = (textId: string, patch: NovelAssetWork) =>
    novelAssetWork.set(editor, { ...novelAssetWork.get(editor), [textId]: { ...workOf(textId), ...patch } })
  const patchAsset = (textId: string, assetId: string, patch: Partial<ExtractedAsset>) =>
    editor.updateWindowWithoutHistory(textId, (window) => patchExtractedAsset(window, assetId, patch))
  const describe = (error: unknown) => localizeUserError(error, editor.get().t, 'common.errors.generationFailed')
  const promptLocale = () => (editor.get().locale === 'zh' ? 'zh' : 'en')

  async function extractAssets(textId: string) {
    const node = findNode(textId)
    const capabilities = window.tovan?.capabilities
    if (!node || !capabilities || workOf(textId).extracting) return
    const text = readNodeText(node.data)
    const worldContext = createNovelAssetExtractionWorldContext(editor.get().activeWorld)
    // Prompts are requested in Chinese or English only. A Japanese reader gets the English prompt
    // locale plus this field.
    const language = editor.get().locale === 'ja' ? ({ readerLanguage: 'ja' } as const) : {}
    const request = { text, locale: promptLocale(), ...language, maxCandidates: MAX_CANDIDATES, worldContext } as const
    // The whole request is the key, so a change to the text, the language or the world context
    // leads to a new order.
    const order = JSON.stringify(request)
    setWork(textId, { extracting: true, extractError: undefined })
    try {
      const answer = extractions.get(order) ?? capabilities.extractNovelAssets(request)
      extractions.set(order, answer)
      // A failed answer must not stay in the map, or every later attempt would get the same
      // failure.
      answer.catch(() => extractions.delete(order))
      const result = await answer
      // Returns before the delete below, so the answer waits in the map for the next editor that
      // sends the same request.
      if (!editor.isOpen()) return
      extractions.delete(order)
      // The fingerprint is of the text that was sent, even if the story has been edited during the
      // wait.
      editor.updateWindowDataWithoutHistory(textId, {
        extractedAssets: result.candidates.map((candidate) => ({ ...candidate, extractionWorldId: worldContext?.worldId })),
        assetExtraction: { status: 'complete', sourceTextFingerprint: fingerprint(text), completedAt: result.extractedAt },
      } satisfies TextEditorData)
    } catch (error) {
      console.error('Novel asset extraction failed.', error)
      setWork(textId, { extractError: describe(error) })
    } finally {
      setWork(textId, { extracting: false })
    }
  }

  /** One after the other, and each fails on its own. */
  async function prepareAssets(textId: string, assetIds: readonly string[]) {
    const worldId = editor.get().activeWorld?.world.id
    // One batch at a time for a text node; a second call is dropped, not queued.
    if (!worldId || workOf(textId).preparingIds?.length) return
    for (const [index, assetId] of assetIds.entries()) {
      if (!editor.isOpen()) return
      // With a, b and c chosen, the second round leaves b and c here.
      setWork(textId, { preparingIds: assetIds.slice(index) })
      const document = editor.documentRef.current
      const asset = findExtractedAsset(document, textId, assetId)
      if (!asset) continue
      // Only a failed asset can have a node whose run is worth taking up again; any other goes
      // through the full preparation.
      const retried = resolveExtractedAssetStep(asset, document.windows) === 'retry' ? findNode(asset.worldAssetWindowId) : undefined
      try {
        // A retry needs an asset of the active world and a node that still holds an image run.
        // Otherwise the asset is prepared from the start.
        if (retried && asset.worldId === worldId && getImageGenerationTaskData(retried)) queueAgain(textId, assetId, retried.id)
        else await prepareAsset(textId, asset, worldId)
      } catch (error) {
        if (editor.isOpen()) patchAsset(textId, assetId, { preparationStatus: 'failed', preparationError: describe(error) })
      }
    }
    setWork(textId, { preparingIds: [] })
  }

  /** Through the queue, which knows when a paid image only has to be fetched or saved again. */
  function queueAgain(textId: string, assetId: string, windowId: string) {
    generationTaskSlot.of(editor)?.retryGenerationTask({ kind: 'image', windowId })
    // Read again after the retry, since the queue may have declined it. The asset is marked as
    // queued only when the run is really under way.
    const run = getImageGenerationTaskData(findNode(windowId))
    if (!run || !isGenerationRunning(run)) return
    patchAsset(textId, assetId, { preparationStatus: 'queued', preparationError: undefined, queuedAt: new Date().toISOString() })
  }

  // Stores the entity in the world, finds or creates its node, and links the asset to both.
  // Anything that throws here is caught by prepareAssets, which marks this asset as failed and
  // goes on with the next.
  async function prepareAsset(textId: string, asset: ExtractedAsset, worldId: string) {
    patchAsset(textId, asset.id, { preparationStatus: 'preparing', preparationError: undefined })
    const { world, kind, entityId } = await completeWorldAsset(createTextAssetPreparation(asset, textId, worldId))
    // Looked up after the await because the text node may have been deleted meanwhile. The entity
    // stays in the world, but no node is placed.
    const textNode = findNode(textId)
    if (!editor.isOpen() || !textNode) return
    const data = createWorldAssetNodeData(world, kind, entityId)
    if (!data) throw new Error('The prepared World asset could not be resolved.')
    const entityName = data.entityName ?? asset.name
    // An entity that has a picture already needs no run, so its asset ends as complete without
    // costing anything.
    const imageGeneration =
      data.previewBlobHash || data.previewUrl
        ? undefined
        : createTextAssetWorldImageGeneration({
            ...{ candidate: asset, textWindowId: textId, worldId, entityId, entityName },
            styleProfileId: parseWorldStyle(world.world.style).defaultProfileId,
            generationMode: editor.get().generationModeDefault,
            queuedAt: new Date().toISOString(),
            locale: promptLocale(),
          })
    const { windows } = editor.documentRef.current
    // Another chapter, or an earlier extraction of this one, may have paid for the image already.
    const paidNode = findPaidAssetNode(data, windows)
    const worldAssetWindowId =
      paidNode?.id ??
      editor.createModuleWithData('world-asset', { ...data, imageGeneration }, findAssetNodePlace(textNode, windows), entityName)
    if (!worldAssetWindowId) throw new Error('The World asset node could not be created.')
    patchAsset(textId, asset.id, {
      ...{ worldId, worldEntityId: entityId, worldAssetWindowId },
      imageWindowId: undefined,
      queuedAt: imageGeneration?.queuedAt,
      preparationStatus: imageGeneration ? 'queued' : 'complete',
    })
    // A found node keeps its own data, so the run built above is not placed on it and its old one
    // is restarted. This comes after the patch because queueAgain sets the status and time once
    // more.
    if (imageGeneration && paidNode) queueAgain(textId, asset.id, paidNode.id)
  }

  return { extractAssets, prepareAssets }
})

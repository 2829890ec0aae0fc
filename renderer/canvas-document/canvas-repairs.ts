/*
 * Mends windows whose work ended without them, and finds the image generations of world assets
 * that the store has yet to hear of. The window repairs pass a function for a single window to
 * repairWindows, which compares by identity to see whether anything has changed. The search goes
 * the other way: it reads the nodes, keeps the newest generation of each asset and drops what
 * isKnown finds covered by the stored records. The results are returned, and saving them is up to
 * the caller.
 */
import type { NewWorldAssetGenerationState } from '#bridge/local-store/worlds'
import { createTovanAssetUrl } from '#schema/blob-hash'
import { centerSize } from '#schema/canvas/canvas-bounds'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { isEqual } from '#schema/is-equal'
import { DEFAULT_IMAGE_ASPECT_RATIO_ID, getMediaAspectRatioOption, getMediaAspectRatioValue } from '#schema/generation/media-aspect-ratios'
import { fitSizeToAspectRatio } from '#schema/canvas/media-display-size'
import { mediaNodeMinSize } from '#schema/canvas/node-sizes'
import { setFields } from '#schema/production/set-fields'
import { isRecord, type JsonRecord, toRecord, toText } from '#schema/record-reading'
import type { DraftAsset } from '#schema/records/draft-asset'
import { compareGenerationStateOrder } from '#schema/records/generation-state-order'
import type { WorldAssetGenerationState, WorldBundle } from '#schema/records/world'
import {
  type CanonicalAttachment,
  createWorldAssetGenerationStateInput,
  type ImageGenerationState,
  parseWorldAssetGenerationState,
  reconcileWorldAssetGenerationWithCanonical,
} from '../library/worlds/world-asset-generation'

// Each answers the very list that it was given when there is nothing to repair.

/** Completes images whose result was stored after the canvas that waited for it had been closed. */
export function recoverDraftImages(windows: CanvasWindow[], drafts: readonly DraftAsset[]): CanvasWindow[] {
  return repairWindows(windows, (window) => {
    const { status, imageBlobHash, generationTaskId } = toRecord(window.data)
    // A node that has an image already, or waits for no task, must not be overwritten by a draft.
    if (window.type !== 'image-generation' || status !== 'generating' || imageBlobHash || !generationTaskId) return window
    // The task must match as well as the node: after a second generation in the same node, the
    // draft of the first would otherwise end the wait with the wrong picture.
    const draft = drafts.find(
      ({ sourceNodeId, blobHash, generationSource }) =>
        sourceNodeId === window.id && blobHash && toRecord(generationSource).taskId === generationTaskId,
    )
    return draft ? completeImage(window, draft) : window
  })
}

/** Scripts that an older version left as if somebody were still writing them. */
export function finishLegacyScripts(windows: CanvasWindow[]): CanvasWindow[] {
  return repairWindows(windows, (window) => {
    const { status, script, generationRunId } = toRecord(window.data)
    const seemsActive = window.type === 'script' && (status === 'queued' || status === 'processing')
    // A run id means that a run may still be writing this script. Without a script record there is
    // no result that could be called a success.
    if (!seemsActive || !isRecord(script) || toText(generationRunId) !== '') return window
    // Takes the traces of the old run out of the data; what is left in `data` is kept as it is.
    const {
      generationRunId: _runId,
      generationStartedAt: _startedAt,
      taskId: _taskId,
      generationProviderStatus: _providerStatus,
      generationPollAttempt: _pollAttempt,
      ...data
    } = window.data
    return { ...window, data: { ...data, status: 'succeeded' } }
  })
}

/** What is on its way to the store counts as stored. */
type StoredState = WorldAssetGenerationState | NewWorldAssetGenerationState

interface NodeGenerations {
  projectId: string
  windows: readonly CanvasWindow[]
  world: WorldBundle
  stored: Iterable<StoredState>
  /** What the world holds for the asset of a node; nothing when it isn't there. */
  resolveCanonical: (data: JsonRecord, world: WorldBundle) => CanonicalAttachment | null
}

/** What nodes know of the images of the world's assets, and the store doesn't. */
export function collectNewGenerationStates({ projectId, windows, world, stored, resolveCanonical }: NodeGenerations) {
  // One entry for each asset, though several nodes may show it.
  const newest = new Map<string, NewWorldAssetGenerationState>()
  for (const { id: windowId, type, data } of windows) {
    const generation = data.imageGeneration
    if (type !== 'world-asset' || data.worldId !== world.world.id || !isRecord(generation)) continue
    // Where the world holds nothing for the asset, the node's own data takes that place. The
    // result can be empty, and then the node has nothing to tell.
    const imageGeneration = reconcileWorldAssetGenerationWithCanonical(
      generation as ImageGenerationState,
      resolveCanonical(data, world) ?? data,
    )
    const input = imageGeneration && createWorldAssetGenerationStateInput({ projectId, windowId, asset: data, imageGeneration })
    if (!input) continue
    const key = assetKey(input)
    const known = newest.get(key)
    // Only a later generation replaces the one found before, so among equals the first window in
    // the list wins.
    if (!known || compareGenerationStateOrder(toRecord(input.state), toRecord(known.state)) > 0) newest.set(key, input)
  }
  // Where two stored records share a key, the later one in the iteration counts.
  const storedByKey = new Map([...stored].map((record) => [assetKey(record), record]))
  return [...newest.values()].filter((input) => !isKnown(input, storedByKey.get(assetKey(input))))
}

/**
 * Decides in two steps: first by the order of the generations, then, if the node's is newer or of
 * the same run, by whether this very node has already told the same state.
 */
function isKnown(input: NewWorldAssetGenerationState, stored: StoredState | undefined): boolean {
  if (!stored) return false
  const state = toRecord(input.state)
  const storedState = parseWorldAssetGenerationState(stored)
  // A stored record that can't be parsed counts as older, so it does not outrank what the node
  // knows.
  const order = storedState ? compareGenerationStateOrder(state, storedState) : 1
  const isSameRun = toText(storedState?.generationRunId) === toText(state.generationRunId)
  // A tie between different runs goes to the stored one. Otherwise two nodes with equal times
  // could replace each other's record in turn.
  if (order < 0 || (order === 0 && !isSameRun)) return true
  const isSameNode = stored.sourceProjectId === input.sourceProjectId && stored.sourceWindowId === input.sourceWindowId
  return isSameNode && isEqual(withoutPolls(toRecord(stored.state)), withoutPolls(state))
}

/** That a service was asked again is no news: each would be stored, announced, read again and drawn, for every picture that is being made. */
function withoutPolls({ generationPollAttempt: _attempt, generationProgressUpdatedAt: _updatedAt, ...state }: JsonRecord): JsonRecord {
  return state
}

/**
 * An array in JSON keeps the parts apart: joined by dashes, 'a-b' with 'c' and 'a' with 'b-c'
 * would become the same key.
 */
export function assetKey({
  worldId,
  entityType,
  entityId,
}: Pick<WorldAssetGenerationState, 'worldId' | 'entityType' | 'entityId'>): string {
  return JSON.stringify([worldId, entityType, entityId])
}

function completeImage(window: CanvasWindow, draft: DraftAsset): CanvasWindow {
  const { data } = window
  // The ratio that was asked for comes before the node's setting, which can be 'auto'. With '1:1'
  // and 'auto' the image is taken as 1:1; an id that has no option falls back to the default.
  const ratioId = getMediaAspectRatioOption(toText(data.generationAspectRatioId) || data.aspectRatioId)?.id ?? DEFAULT_IMAGE_ASPECT_RATIO_ID
  const ratio = getMediaAspectRatioValue(ratioId, DEFAULT_IMAGE_ASPECT_RATIO_ID)
  // The new values come after the old data and so replace it, also where they are undefined:
  // error, task and former image size must not outlive the wait. aspectRatioId keeps the user's
  // choice, such as 'auto', while renderedAspectRatioId tells the shape in use.
  return {
    ...window,
    ...centerSize(window, fitSizeToAspectRatio(window.width, window.height, ratio, mediaNodeMinSize)),
    updatedAt: new Date().toISOString(),
    data: setFields<JsonRecord>({
      ...data,
      status: 'complete',
      completedAt: draft.createdAt,
      failedAt: undefined,
      imageUrl: createTovanAssetUrl(draft.blobHash),
      imageBlobHash: draft.blobHash,
      imageMimeType: draft.mimeType ?? undefined,
      imageSizeBytes: draft.sizeBytes ?? undefined,
      imageWidth: undefined,
      imageHeight: undefined,
      imageAssetFilePath: undefined,
      draftAssetId: draft.id,
      draftAssetWorldId: draft.worldId ?? undefined,
      aspectRatioId: toText(data.aspectRatioId) || ratioId,
      renderedAspectRatioId: ratioId,
      assetStoreError: undefined,
      generationError: undefined,
      generationStage: 'complete',
      generationTaskId: undefined,
      generationProviderStatus: undefined,
      generationPollAttempt: undefined,
    }),
  }
}

/**
 * `repair` must return the same object for a window that it leaves alone; a copy with equal
 * content would count as a change and give the caller a new list.
 */
function repairWindows(windows: CanvasWindow[], repair: (window: CanvasWindow) => CanvasWindow): CanvasWindow[] {
  const repaired = windows.map(repair)
  return repaired.some((window, index) => window !== windows[index]) ? repaired : windows
}

import { readOrderedImageEdit } from '../../generation/image-edits'
import { isVideoUpscaleSource } from '../../generation/upscale-models'
import { isRecord, toText } from '../../record-reading'
import type { CanvasDocument, CanvasWindow } from '../canvas-document'
import { indexWindows } from '../canvas-index'
import { getConnectedDirectorStagePreviewSource } from '../generation-inputs/index'
import {
  createGenerationRunId,
  getImageGenerationTaskData,
  isAssetMaterializationRetry,
  isGenerationRunning,
  isQueuedProviderTaskRecovery,
  RECOVERING_PROVIDER_STATUS,
} from '../generation-state/index'
import { asNode, type ImageGenerationData, type VideoGenerationData } from '../node-data'

interface RunOf<Kind, State> {
  kind: Kind
  node: CanvasWindow
  state: State
  /** What the main process knows the run by. */
  runId: string
  /** The same from queueing to the end, and another for every other node and queueing. */
  key: string
}

export type ImageRun = RunOf<'image', ImageGenerationData>
export type VideoRun = RunOf<'video', VideoGenerationData>
/** A node's run as it stood at one moment. */
export type MediaRun = ImageRun | VideoRun

/** Stands in where a request must have a prompt and only fetches what exists. */
export const RESUMED_RUN_PROMPT = 'Fetch the result'

export function readMediaRun(node: CanvasWindow | undefined): MediaRun | undefined {
  const video = asNode(node, 'video-generation')?.data
  const image = getImageGenerationTaskData(node)
  const state = video ?? image
  if (!node || !state) return undefined
  const { queuedAt = '' } = state
  const runId = state.generationRunId || createGenerationRunId(node.id, queuedAt)
  const run = { node, runId, key: `${node.id}\n${runId}\n${queuedAt}` }
  return video ? { ...run, kind: 'video', state: video } : image && { ...run, kind: 'image', state: image }
}

export const findMediaRun = ({ windows }: CanvasDocument, windowId: string) => readMediaRun(indexWindows(windows).get(windowId))

/** The run as it stands now. Nothing when its node is gone or has been queued anew. */
export function findSameRun<Run extends MediaRun>(document: CanvasDocument, run: Run): Run | undefined {
  const now = findMediaRun(document, run.node.id)
  return now?.key === run.key ? (now as Run) : undefined
}

/** Neither stopped nor complete. A failure is reported twice, as progress and as the answer, so a failed run still listens. */
export const awaitsOutcome = ({ state }: MediaRun) => state.status === 'generating' || state.status === 'failed'

export const isResuming = ({ state }: MediaRun) => state.generationProviderStatus === RECOVERING_PROVIDER_STATUS

export const isUpscaleRun = ({ kind, state, runId }: MediaRun) => kind === 'video' && isVideoUpscaleSource(state.generationSource, runId)

/** Such an image is done only when it is in its world. */
export const isWorldBound = (state: ImageGenerationData) => isRecord(state.scriptAssetBinding) || isRecord(state.worldAssetBinding)

/** Whether starting the queued run buys something. */
export const isPurchase = (run: MediaRun) => !isResuming(run) && !isAssetMaterializationRetry(run.state)

/** Whether a queued run has all that it needs of the canvas. */
export function isReadyToStart(run: MediaRun, document: CanvasDocument): boolean {
  if (isResuming(run)) return isQueuedProviderTaskRecovery(run.state)
  if (!isPurchase(run) || isUpscaleRun(run)) return true
  if (!hasSomethingToGenerate(run, document)) return false
  return run.kind === 'image' || isSelectiveContinuityPredecessorReady(run.state, document)
}

export function hasSomethingToGenerate({ kind, node, state }: MediaRun, document: CanvasDocument): boolean {
  if (toText(state.prompt) !== '') return true
  return (kind === 'image' ? readOrderedImageEdit(state) : getConnectedDirectorStagePreviewSource(node.id, document)) !== null
}

export const findContinuityPredecessor = (
  { continuityPredecessorWindowId: id }: VideoGenerationData,
  { windows }: Pick<CanvasDocument, 'windows'>,
) => (id ? asNode(indexWindows(windows).get(id), 'video-generation') : undefined)

/** The shot that has to be generated first: a queued one begins on its last frame, and waits for as long as nobody makes it. */
export function findMissingPredecessor(data: VideoGenerationData, document: Pick<CanvasDocument, 'windows'>) {
  const predecessor =
    data.status === 'queued' && !isQueuedProviderTaskRecovery(data) ? findContinuityPredecessor(data, document) : undefined
  const isMissing = predecessor && !isGenerationRunning(predecessor.data) && !isSelectiveContinuityPredecessorReady(data, document)
  return isMissing ? predecessor : undefined
}

function isSelectiveContinuityPredecessorReady(data: VideoGenerationData, document: Pick<CanvasDocument, 'windows'>): boolean {
  const predecessor = findContinuityPredecessor(data, document)
  return !predecessor || predecessor.data.status === 'complete' || predecessor.data.status === 'failed'
}

/*
 * Decides what the run button of a node does, says and costs. `chooseAction` picks the kind of
 * action from the node's data, going from the cheapest way on to a new run, and `resolveRunAction`
 * then weighs the running state, the balance and the obstacle to see whether it may be pressed.
 * The offer describes a new run only, so its price and obstacle are dropped when an earlier run
 * can be finished instead. Nothing is written here; the caller carries the action out.
 */
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import type { CanvasGraph } from '#schema/canvas/generation-inputs/index'
import { listEmptyMentions, readMediaRun } from '#schema/canvas/generation-run/index'
import { canFetchPaidResult, hasPendingAssetMaterialization, isGenerationRunning } from '#schema/canvas/generation-state/index'
import { hasGeneratedMediaResult } from '#schema/canvas/media-node'
import { readFailedSuperResolution } from '#schema/canvas/video-upscale'
import type { CloudPricingDetails } from '#schema/generation/cloud-account'
import type { ImageReference } from '#schema/generation/media-requests'
import type { RunEstimate } from '#schema/generation/run-estimates'
import { type JsonRecord, toText } from '#schema/record-reading'
import { hasFinishedScript } from '#interface-rules/canvas/is-canvas-node-workflow-active'
import type { MessageKey } from '../../foundation/texts/messages'

/** What a new generation of the node would be. */
export interface RunOffer {
  isRunning: boolean
  /** Why it can't be started. */
  obstacle: MessageKey | undefined
  /** What the text of the obstacle names. */
  obstacleValues?: Readonly<Record<string, string>>
  /** Only in the cloud. */
  estimate: RunEstimate | undefined
  pricedModel?: CloudPricingDetails | null | undefined
  /** One run makes several candidates. */
  isBatch?: boolean
}

/** What the panel's button does now. Finishing what has been paid for goes before paying again. */
export interface RunAction extends Pick<RunOffer, 'isRunning' | 'estimate' | 'pricedModel' | 'obstacleValues'> {
  /**
   * `save` stores a finished image again, `resume` fetches the result of an existing task,
   * `enhance` repeats a failed enlargement, and `generate` starts a new run.
   */
  kind: 'save' | 'resume' | 'enhance' | 'generate'
  label: MessageKey
  /**
   * The reason for refusal if there is one, else the same text as the label.
   */
  tooltip: MessageKey
  disabled: boolean
  isShortOfCredits: boolean
}

/** Why what the prompt mentions keeps the node from being made. What is being made is waited for. */
export function findMentionObstacle(node: CanvasWindow, graph: CanvasGraph, sent: readonly ImageReference[]): MessageKey | undefined {
  const run = readMediaRun(node)
  // A mention that is empty because its source is still being generated is no obstacle, since its
  // result may yet come.
  const isMissing = run && listEmptyMentions(run, graph, sent).some(({ state }) => !isGenerationRunning(state))
  return isMissing ? 'generationErrors.GENERATION_CONTINUITY_SOURCE_MISSING' : undefined
}

type Node = { type: string; data: JsonRecord }

export const NOT_READY = 'canvas.prompt.disabled.notReady'
/** The cloud has lost the result, so there is nothing left to fetch. */
const LOST_RESULT_CODES = ['CLOUD_ASSET_DOWNLOAD_NOT_FOUND', 'CLOUD_ASSET_RECOVERY_EXHAUSTED']

export function resolveRunAction(node: Node, offer: RunOffer, balance: number | null | undefined): RunAction {
  const { isRunning, obstacleValues } = offer
  const { kind, label, obstacle, estimate, pricedModel } = chooseAction(node, offer)
  // Without an estimate there is nothing to pay, and an unknown balance counts as infinite, so
  // neither refuses the run. This can be true during a run as well, so whoever shows it has to
  // check `isRunning` too.
  const isShortOfCredits = estimate !== undefined && estimate.credits > (balance ?? Infinity)
  // A run in progress outranks a lack of credits, which outranks the obstacle, so the tooltip
  // names one reason only.
  const refusal = isRunning
    ? 'canvas.prompt.disabled.generating'
    : isShortOfCredits
      ? 'canvas.prompt.disabled.insufficientCredits'
      : obstacle
  const disabled = refusal !== undefined
  return { kind, label, tooltip: refusal ?? label, obstacleValues, disabled, isRunning, isShortOfCredits, estimate, pricedModel }
}

function chooseAction(node: Node, offer: RunOffer): Pick<RunAction, 'kind' | 'label'> & Partial<RunOffer> {
  const { type, data } = node
  // Comes before the check for a fetchable result, so that an image waiting to be stored is saved
  // and not resumed. With no estimate or obstacle returned, the button stays enabled at a balance
  // of 0.
  if (type === 'image-generation' && hasPendingAssetMaterialization(data)) return { kind: 'save', label: 'common.actions.retrySave' }
  if (type !== 'script' && canFetchPaidResult(data)) {
    return { kind: 'resume', label: 'canvas.generationTasks.resumeOriginal' }
  }
  const failed = readFailedSuperResolution(data)
  if (!failed) return { ...offer, kind: 'generate', label: generateLabel(node, offer) }
  // The enlarged video can still be fetched, so no price is given.
  if (failed.isFetchable) return { kind: 'enhance', label: 'canvas.generationTasks.resumeOriginal' }
  // Replaces the offer's price: a failed enhancement of 5 credits costs 5, even where a new video
  // would cost 100.
  const estimate = failed.credits === undefined ? undefined : { credits: failed.credits, originalCredits: undefined }
  return { kind: 'enhance', label: 'canvas.nodeCards.videoStatus.retrySuperResolution', estimate }
}

function generateLabel({ type, data }: Node, { isBatch }: RunOffer): MessageKey {
  if (type === 'script') return hasFinishedScript(data) ? 'canvas.scriptDialog.footer.regenerateScript' : 'canvas.prompt.generate'
  const hasResult = hasGeneratedMediaResult({ type }, data)
  if (isBatch) return hasResult ? 'imageBatch.regenerate' : 'imageBatch.generate'
  // Upper-cased first, so a code stored in lower case matches too. A lost result reads as
  // "regenerate" although the node has nothing to show.
  const isLost = LOST_RESULT_CODES.includes(toText(data.generationErrorCode).toUpperCase())
  return hasResult || isLost ? 'common.actions.regenerate' : 'canvas.prompt.generate'
}

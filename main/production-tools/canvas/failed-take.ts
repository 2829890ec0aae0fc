import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { canceledVideoGenerationPatch, readTaskStanding } from '#schema/canvas/generation-state/index'
import type { VideoGenerationData } from '#schema/canvas/node-data'
import { readStoredOrder } from '#schema/canvas/video-order/video-order'
import { normalizeVideoDurationSeconds } from '#schema/generation/video-models'
import { toText } from '#schema/record-reading'
import type { LocalStore } from '../../store'
import { settleAgentEdit } from './episode-canvas'
import { followChange } from './follow-change'
import {
  findWindow,
  type LoadedCanvas,
  orderSurroundings,
  patchWindow,
  requireCanvas,
  saveCanvas,
  showsOlderClip,
  withWindow,
} from './project-canvas'
import { resolveVideoCanvasTarget } from './video-target'
import { readPlannedSeconds } from './written-shot'

/**
 * Makes a change of a shot. Where it takes back what a later take was to show, and that take has failed, the clip is the finished one that
 * it was before.
 */
export function forgetUndoneTake<Result>(store: LocalStore, shotId: string, change: () => Result): Result {
  const wasOlder = followChange(() => findFailedTake(store, shotId)?.isOlder) === true
  const result = change()
  if (wasOlder) {
    followChange(() => {
      const take = findFailedTake(store, shotId)
      if (!take || take.isOlder) return
      const { canvas, node } = take
      const earlier = canceledVideoGenerationPatch(node.data, toText(node.data.generationRunId))
      const complete = patchWindow(node, { ...earlier, generationCanceledAt: undefined })
      saveCanvas(store, canvas, settleAgentEdit(canvas.document, withWindow(canvas.document, complete)))
    })
  }
  return result
}

/** The node of a shot whose last take has failed, and which still shows the one before. */
function findFailedTake(store: LocalStore, shotId: string): { canvas: LoadedCanvas; node: CanvasWindow; isOlder: boolean } | undefined {
  const target = resolveVideoCanvasTarget(store, { shotId })
  const canvas = target && requireCanvas(store, target.projectId)
  const found = canvas && findWindow(canvas.document, target.windowId)
  const isFailed = found?.data.status === 'failed' && toText(found.data.videoBlobHash) !== '' && readTaskStanding(found.data) === 'settled'
  if (!isFailed || !canvas) return undefined
  const node = patchWindow(found, readLength(store, shotId, canvas, found.data))
  return { canvas, node, isOlder: showsOlderClip(node, orderSurroundings(store, canvas)) }
}

/** The failed order has left its own length in the node, which that of a finished clip doesn't follow. */
function readLength(store: LocalStore, shotId: string, { document }: LoadedCanvas, data: VideoGenerationData): VideoGenerationData {
  const made = readStoredOrder(data.generatedOrder)?.durationSeconds
  const planned = normalizeVideoDurationSeconds(readPlannedSeconds(store, store.production.requireShot(shotId).shot, document))
  if (made !== planned || data.videoDurationSource === 'manual') return {}
  return data.generationMode === 'cloud' ? { cloudDurationSeconds: made } : { videoDurationSeconds: made }
}

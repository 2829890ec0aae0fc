import type { CanvasDocument } from '../canvas-document'
import { indexWindows } from '../canvas-index'
import { canFetchPaidResult, isGenerationRunning } from '../generation-state/index'
import { asNode } from '../node-data'
import { isOutdatedVideo } from '../video-order/outdated-video'
import type { ShotVideoBatch } from './shot-video-batch'
import type { ShotVideo } from './shot-video-drafts'

/** Which of the drafted nodes are to be generated, in the order of their shots. The document is as a commit leaves it. */
export function findDueVideos(document: CanvasDocument, videos: readonly ShotVideo[], { options, world }: ShotVideoBatch): string[] {
  const { autoGenerate, remadeShotIds = [], queuedShotIds, expectedCreditsByShotId: confirmed } = options
  const windows = indexWindows(document.windows)
  const dueShotIds = new Set<string | undefined>()
  for (const { shot, windowId } of videos) {
    const node = asNode(windows.get(windowId), 'video-generation')
    if (!autoGenerate || !node || isGenerationRunning(node.data)) continue
    const { status, generationMode, continuityPredecessorShotId } = node.data
    const isUnconfirmed = confirmed && generationMode === 'cloud' && confirmed[shot.id] === undefined && !canFetchPaidResult(node.data)
    const startsAnew = dueShotIds.has(continuityPredecessorShotId)
    // One that continues a new clip, and wasn't chosen, is out of date once that clip is there.
    const isChosen = queuedShotIds?.includes(shot.id) ?? true
    const isDue = startsAnew || remadeShotIds.includes(shot.id) || status !== 'complete' || isOutdatedVideo(node, { document, world })
    if (isChosen && isDue && !isUnconfirmed) dueShotIds.add(shot.id)
  }
  return videos.filter(({ shot }) => dueShotIds.has(shot.id)).map(({ windowId }) => windowId)
}

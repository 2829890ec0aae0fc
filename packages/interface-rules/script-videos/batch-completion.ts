import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { asNode } from '#schema/canvas/node-data'
import { isStaleVideo } from '#schema/canvas/script-video-signature'

export interface ScriptVideoBatchCompletionState {
  createdShotIds: Set<string>
  /** Without those whose video is out of date: a batch makes them again. */
  completedShotIds: Set<string>
  /** Without those that are only queued. */
  generatingShotIds: Set<string>
  allStoryboardsCreated: boolean
  allVideosGenerated: boolean
}

export function getScriptVideoBatchCompletionState(
  windows: readonly CanvasWindow[],
  scriptWindowId: string | undefined,
  shotIds: readonly string[],
): ScriptVideoBatchCompletionState {
  const wanted = new Set(scriptWindowId ? shotIds : [])
  const [createdShotIds, completedShotIds, generatingShotIds] = [new Set<string>(), new Set<string>(), new Set<string>()]
  for (const window of windows) {
    const data = asNode(window, 'video-generation')?.data
    const shotId = data?.sourceScriptShotId
    if (!shotId || data.sourceScriptWindowId !== scriptWindowId || data.sourceScriptShotMissing || !wanted.has(shotId)) continue
    createdShotIds.add(shotId)
    if (data.status === 'complete' && !isStaleVideo(data)) completedShotIds.add(shotId)
    if (data.status === 'generating') generatingShotIds.add(shotId)
  }
  const hasAll = (ids: Set<string>) => wanted.size > 0 && ids.size === wanted.size
  return {
    ...{ createdShotIds, completedShotIds, generatingShotIds },
    allStoryboardsCreated: hasAll(createdShotIds),
    allVideosGenerated: hasAll(completedShotIds),
  }
}

/** Whether the node is a script all of whose shots have a video node. */
export function hasAllShotVideoNodes(windows: readonly CanvasWindow[], node: CanvasWindow): boolean {
  const shotIds = asNode(node, 'script')?.data.script?.shots.map(({ id }) => id)
  return shotIds !== undefined && getScriptVideoBatchCompletionState(windows, node.id, shotIds).allStoryboardsCreated
}

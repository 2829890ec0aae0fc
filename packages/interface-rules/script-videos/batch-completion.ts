import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { once } from '#schema/canvas/canvas-index'
import { asNode, type CanvasNode } from '#schema/canvas/node-data'
import { isOutdatedVideo } from '#schema/canvas/video-order/outdated-video'
import type { OrderSurroundings } from '#schema/canvas/video-order/planned-order'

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
  canvas: OrderSurroundings,
  scriptWindowId: string | undefined,
  shotIds: readonly string[],
): ScriptVideoBatchCompletionState {
  const wanted = new Set(scriptWindowId ? shotIds : [])
  const [createdShotIds, completedShotIds, generatingShotIds] = [new Set<string>(), new Set<string>(), new Set<string>()]
  for (const { shotId, node } of listShotVideos(canvas.document.windows, scriptWindowId)) {
    if (!wanted.has(shotId)) continue
    createdShotIds.add(shotId)
    if (node.data.status === 'complete' && !isOutdatedVideo(node, canvas)) completedShotIds.add(shotId)
    if (node.data.status === 'generating') generatingShotIds.add(shotId)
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
  const shots = asNode(node, 'script')?.data.script?.shots ?? []
  const madeShotIds = new Set(shots.length > 0 ? listShotVideos(windows, node.id).map(({ shotId }) => shotId) : [])
  return shots.length > 0 && shots.every(({ id }) => madeShotIds.has(id))
}

const listShotVideos = (windows: readonly CanvasWindow[], scriptWindowId: string | undefined) =>
  indexShotVideos(windows).get(scriptWindowId) ?? []

/** By their scripts: the canvas asks for each of them whenever it changes. */
const indexShotVideos = once((windows: readonly CanvasWindow[]) => {
  const index = new Map<string | undefined, { shotId: string; node: CanvasNode<'video-generation'> }[]>()
  for (const window of windows) {
    const node = asNode(window, 'video-generation')
    const { sourceScriptWindowId, sourceScriptShotId: shotId, sourceScriptShotMissing } = node?.data ?? {}
    if (!node || !shotId || sourceScriptShotMissing) continue
    const videos = index.get(sourceScriptWindowId)
    if (videos) videos.push({ shotId, node })
    else index.set(sourceScriptWindowId, [{ shotId, node }])
  }
  return index
})

import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { indexWindows } from '#schema/canvas/canvas-index'
import { isGenerationRunning } from '#schema/canvas/generation-state/run-ownership'
import { asNode } from '#schema/canvas/node-data'
import { isOutdatedVideo } from '#schema/canvas/video-order/outdated-video'
import type { OrderSurroundings } from '#schema/canvas/video-order/planned-order'
import { listShotVideos } from '#schema/canvas/script-video-lookups'
import type { GeneratedScriptShot } from '#schema/production/generated-script'
import { shouldPreserveFinalPrompt } from '#schema/prompts/writing/final-prompt'
import { getUncomposedScriptShots } from '../script-state/shot-prompts'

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

/**
 * The shots that "Compose all prompts" is for. An agent films a storyboard also without composed prompts, and such a clip would be out of date
 * for one.
 */
export function listShotsToCompose(canvas: OrderSurroundings, scriptWindowId: string): GeneratedScriptShot[] {
  const { windows } = canvas.document
  const script = asNode(indexWindows(windows).get(scriptWindowId), 'script')?.data.script
  const uncomposed = script ? getUncomposedScriptShots(script) : []
  if (uncomposed.every(shouldPreserveFinalPrompt)) return uncomposed
  const isFilmed = ({ node }: { node: CanvasWindow }) =>
    isGenerationRunning(node.data) || (node.data.status === 'complete' && !isOutdatedVideo(node, canvas))
  const filmed = new Set(listShotVideos(windows, scriptWindowId).flatMap((video) => (isFilmed(video) ? video.shotId : [])))
  return uncomposed.filter((shot) => shouldPreserveFinalPrompt(shot) || !filmed.has(shot.id))
}

/** Whether the node is a script all of whose shots have their video. One that is made anew counts with what it shows until then. */
export function hasAllShotVideos(windows: readonly CanvasWindow[], node: CanvasWindow): boolean {
  const shots = asNode(node, 'script')?.data.script?.shots ?? []
  const madeShotIds = new Set(
    (shots.length > 0 ? listShotVideos(windows, node.id) : []).flatMap(({ shotId, node: { data } }) =>
      data.videoBlobHash || data.resultUrl ? shotId : [],
    ),
  )
  return shots.length > 0 && shots.every(({ id }) => madeShotIds.has(id))
}

import { useMemo } from 'react'
import { indexWindows } from '#schema/canvas/canvas-index'
import { isGenerationRunning } from '#schema/canvas/generation-state/index'
import { asNode } from '#schema/canvas/node-data'
import { getScriptWorkflowActionState, type ScriptWorkflowActionState } from '#interface-rules/script-state/index'
import { getScriptVideoBatchCompletionState } from '#interface-rules/script-videos/index'
import type { MessageKey } from '../../foundation/texts/messages'
import { useScriptAssetPreparationActive } from '../../script-workflows/assets/preparation-registry'
import { activeScriptVideoWindowIds } from '../../script-workflows/videos/video-workflow'
import { useEditorState } from '../../workbench/editor/editor-context'
import { isLeftQueued, leftQueuedVideos } from '../../workbench/features/generation-task-slot'

const NO_READY_SHOT = 'canvas.scriptDialog.footer.batchVideoDisabled'

export interface BatchVideoState {
  /** One of the script's videos is queued or being made. */
  isGenerating: boolean
  /** Why the action isn't possible; nothing while it is. */
  obstacles: Record<'create' | 'generate', MessageKey | undefined>
}

export function useBatchVideoState(windowId: string): BatchVideoState {
  const canvas = useEditorState(({ document, activeWorld: world }) => ({ document, world }))
  const { windows } = canvas.document
  const data = asNode(indexWindows(windows).get(windowId), 'script')?.data
  const isPreparingAssets = useScriptAssetPreparationActive(windowId)
  const isCreating = activeScriptVideoWindowIds.useValue().has(windowId)
  const workflow = useMemo(() => getScriptWorkflowActionState(data, isPreparingAssets), [data, isPreparingAssets])

  const videos = getScriptVideoBatchCompletionState(canvas, windowId, data?.script?.shots.map(({ id }) => id) ?? [])
  const left = leftQueuedVideos.useValue()
  const isGenerating = windows.some((window) => {
    const video = asNode(window, 'video-generation')?.data
    return video?.sourceScriptWindowId === windowId && isGenerationRunning(video) && !isLeftQueued(left, window.id, video)
  })
  const prerequisite = isGenerating || isCreating ? 'canvas.nodeTopBar.disabled.videoGenerationActive' : findMissingPrerequisite(workflow)
  const unlessDone = (doneShotIds: ReadonlySet<string>) =>
    workflow.readyVideoShotIds.every((id) => doneShotIds.has(id)) ? NO_READY_SHOT : undefined
  const create = videos.allStoryboardsCreated ? 'canvas.nodeTopBar.disabled.allStoryboardsCreated' : unlessDone(videos.createdShotIds)
  const generate = videos.allVideosGenerated ? 'canvas.nodeTopBar.disabled.allVideosGenerated' : unlessDone(videos.completedShotIds)
  return { isGenerating, obstacles: { create: prerequisite ?? create, generate: prerequisite ?? generate } }
}

function findMissingPrerequisite(workflow: ScriptWorkflowActionState): MessageKey | undefined {
  if (workflow.canGenerateBatchVideos) return undefined
  if (workflow.scriptGenerationActive) return 'canvas.nodeCards.script.regenerating'
  if (workflow.assetGenerationActive) return 'canvas.nodeTopBar.disabled.assetGenerationActive'
  return workflow.promptCompositionActive ? 'canvas.nodeTopBar.disabled.promptCompositionActive' : NO_READY_SHOT
}

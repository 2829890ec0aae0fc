import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { ignoredCanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import { canceledVideoGenerationPatch } from '#schema/canvas/generation-state/index'
import { asNode, type CanvasNode } from '#schema/canvas/node-data'
import type { CanvasEditor } from '../../workbench/editor/canvas-editor'
import { isLeftQueued, leftQueuedVideos } from '../../workbench/features/generation-task-slot'

type Video = CanvasNode<'video-generation'>

/** Clips that wait in the queue of an earlier session were never ordered, and nothing starts them. Out of it, they can be ordered. */
export function takeLeftVideosFromQueue(editor: CanvasEditor, isWanted: (video: Video) => boolean): void {
  const left = leftQueuedVideos.get(editor)
  if (left.size === 0) return
  for (const window of editor.documentRef.current.windows) {
    const video = asNode(window, 'video-generation')
    if (video && isLeftQueued(left, video.id, video.data) && isWanted(video))
      editor.updateWindowData(video.id, restPatch(video), ignoredCanvasHistoryCommit('generation.stop'))
  }
}

/** A node as it would be out of the queue, when it was left there. */
export function atRestWhenLeft(left: ReadonlyMap<string, string | undefined>, window: CanvasWindow): CanvasWindow {
  const video = asNode(window, 'video-generation')
  return video && isLeftQueued(left, video.id, video.data) ? { ...video, data: { ...video.data, ...restPatch(video) } } : window
}

const restPatch = ({ data }: Video) => canceledVideoGenerationPatch(data, data.generationRunId)

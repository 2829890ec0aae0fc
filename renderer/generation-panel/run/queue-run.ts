import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { unrecordedUserCanvasCommit } from '#schema/canvas/canvas-history-commit'
import {
  createAssetMaterializationRetryPatch,
  createResumeRunPatch,
  isCloudTask,
  isDesktopMcpGeneration,
  isGenerationRunning,
} from '#schema/canvas/generation-state/index'
import { createSuperResolutionRetryPatch } from '#schema/canvas/video-upscale'
import { type JsonRecord, toText } from '#schema/record-reading'
import { takeLeftVideosFromQueue } from '../../script-workflows/videos/left-videos'
import type { CanvasEditor } from '../../workbench/editor/canvas-editor'
import { findNode } from '../latest-node'
import { promptEdits } from '../prompt/prompt-edits'
import type { RunAction } from './run-action'

type PatchOf = (node: CanvasWindow) => JsonRecord

/** Only a node that is at rest at this moment is queued, so that a second click never pays twice. */
export function queueRun(editor: CanvasEditor, windowId: string, patchOf: PatchOf): void {
  promptEdits(editor).flush()
  takeLeftVideosFromQueue(editor, ({ id }) => id === windowId)
  const node = findNode(editor, windowId)
  if (!node || isGenerationRunning(node.data)) return
  editor.updateWindowData(windowId, patchOf(node), unrecordedUserCanvasCommit('generation.start'))
}

/** Does what the button says for an image or a video. `generate` is the way of a new run. */
export function runMediaAction(
  editor: CanvasEditor,
  windowId: string,
  { kind, disabled }: Pick<RunAction, 'kind' | 'disabled'>,
  { requireCloud, generate }: { requireCloud: () => boolean; generate: () => void },
): void {
  if (disabled) return
  if (kind === 'generate') generate()
  else if (kind === 'save') queueRun(editor, windowId, ({ data }) => createAssetMaterializationRetryPatch(data))
  else if (kind === 'resume' && !isCloudTask(findNode(editor, windowId)?.data ?? {})) queueRun(editor, windowId, resumePatch)
  else if (requireCloud()) queueRun(editor, windowId, kind === 'resume' ? resumePatch : createSuperResolutionRetryPatch)
}

const resumePatch: PatchOf = ({ id, type, data }) => ({
  ...createResumeRunPatch(id, data),
  ...{ startedAt: undefined, completedAt: undefined, generationPollAttempt: undefined },
  ...(type === 'image-generation' && { assetStoreError: undefined }),
})

export function isWaitingForCloudTask(data: JsonRecord): boolean {
  const hasTask = data.generationMode === 'cloud' && toText(data.generationTaskId) !== ''
  return hasTask && isGenerationRunning(data) && data.generationStage === 'waiting_for_service' && !isDesktopMcpGeneration(data)
}

/** Has the task asked for at once. One that nobody follows any more is queued to be fetched, as the same run. */
export async function checkCloudTaskNow(editor: CanvasEditor, { id, data }: Pick<CanvasWindow, 'id' | 'data'>): Promise<void> {
  const isFollowed = await window.tovan?.capabilities.checkCloudGenerationTask(toText(data.generationTaskId)).catch(() => undefined)
  const now = findNode(editor, id)?.data
  if (isFollowed !== false || !editor.isOpen() || !now || now.generationRunId !== data.generationRunId || !isGenerationRunning(now)) return
  const patch = { ...createResumeRunPatch(id, now), queuedAt: new Date().toISOString() }
  editor.updateWindowData(id, patch, unrecordedUserCanvasCommit('generation.retry'))
}

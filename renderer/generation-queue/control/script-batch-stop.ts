import { ignoredCanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import { indexWindows } from '#schema/canvas/canvas-index'
import { findMediaRun, findSameRun } from '#schema/canvas/generation-run/index'
import { isDesktopMcpGeneration, isGenerationRunning, stoppedImageGenerationPatch } from '#schema/canvas/generation-state/index'
import { asNode } from '#schema/canvas/node-data'
import type { CloudTaskCancellation, PromptRunCancellation } from '#schema/generation/results'
import type { GeneratedScriptAsset } from '#schema/production/generated-script'
import { setFields } from '#schema/production/set-fields'
import type { JsonRecord } from '#schema/record-reading'
import { getLinkedEntityId } from '#interface-rules/script-state/script-assets'
import { listStoredWorldAssetGenerationStates, upsertStoredWorldAssetGenerationState } from '../../library/worlds/stored-worlds'
import type { CanvasEditor } from '../../workbench/editor/canvas-editor'
import { createSlot } from '../../workbench/features/slot'
import { patchRun } from '../run-writes'
import { cancelCloudTask, findRefundableTask, forgetCancelledRun, tell, tellCancelFailed } from './cloud-cancel'
import { generationTaskActions } from './task-actions'

export type ScriptBatchKind = 'prompts' | 'videos' | 'assets'

/** The work of a script that isn't in the queue. */
export const scriptBatchSlot = createSlot<{
  cancelAllScriptPromptsById: (scriptWindowId: string) => Promise<PromptRunCancellation>
  cancelScriptAssetPreparation: (scriptWindowId: string) => void
}>()

/** Stops all work of one kind that belongs to a script. Tells the user itself how it went. */
export async function cancelScriptBatchById(editor: CanvasEditor, scriptWindowId: string, kind: ScriptBatchKind): Promise<void> {
  if (!findScript(editor, scriptWindowId)) return
  const stop = { prompts: stopPrompts, videos: stopVideos, assets: stopAssets }[kind]
  await stop(editor, scriptWindowId).catch((error) => tellCancelFailed(editor, error))
}

const findScript = (editor: CanvasEditor, id: string) => asNode(indexWindows(editor.documentRef.current.windows).get(id), 'script')

async function stopPrompts(editor: CanvasEditor, scriptWindowId: string) {
  const counts = await scriptBatchSlot.of(editor)?.cancelAllScriptPromptsById(scriptWindowId)
  if (counts)
    tell(editor, 'canvas.generationTasks.batchStopped', { canceled: counts.canceledBeforeSubmission, stopped: counts.stoppedWaiting })
}

async function stopVideos(editor: CanvasEditor, scriptWindowId: string) {
  const videos = editor.documentRef.current.windows.filter(
    (node) => asNode(node, 'video-generation')?.data.sourceScriptWindowId === scriptWindowId,
  )
  await Promise.all(videos.map(({ id }) => generationTaskActions(editor).stopQueuedGenerationTask({ kind: 'video', windowId: id })))
}

async function stopAssets(editor: CanvasEditor, scriptWindowId: string) {
  scriptBatchSlot.of(editor)?.cancelScriptAssetPreparation(scriptWindowId)
  const { characters = [], scenes = [], props = [] } = findScript(editor, scriptWindowId)?.data.script ?? {}
  const active = [...characters, ...scenes, ...props].filter(({ generationStatus: status }) => isGenerationRunning({ status }))
  const runs = active.flatMap((asset) =>
    [asset.worldAssetWindowId, asset.imageWindowId].flatMap((id = '') => {
      const run = findMediaRun(editor.documentRef.current, id)
      return run?.kind === 'image' && isGenerationRunning(run.state) ? { asset, run } : []
    }),
  )
  const stillRunning = new Set<string>()

  // A task is cancelled once, although both a node and the world's stored state name it.
  const cancels = new Map<string, Promise<CloudTaskCancellation | undefined>>()
  const taskOf = (state: JsonRecord) => findRefundableTask(state, state.generationTaskId)
  function cancel(taskId: string) {
    if (!cancels.has(taskId)) cancels.set(taskId, cancelCloudTask(editor, taskId))
    return cancels.get(taskId)
  }

  // Those that take no wait come first: the runner would buy the next image as soon as a place is free.
  const waitsLast = runs.toSorted((left, right) => Number(Boolean(taskOf(left.run.state))) - Number(Boolean(taskOf(right.run.state))))
  for (const { asset, run } of waitsLast) {
    const taskId = taskOf(run.state)
    const cancellation = taskId && !isDesktopMcpGeneration(run.state) ? await cancel(taskId) : undefined
    if (isDesktopMcpGeneration(run.state) || (taskId && !cancellation)) {
      stillRunning.add(asset.id)
      continue
    }
    if (cancellation) forgetCancelledRun(editor, run, cancellation)
    const now = findSameRun(editor.documentRef.current, run)
    if (now && now.state.status !== 'complete')
      patchRun(editor, now, stoppedImageGenerationPatch(now.state), ignoredCanvasHistoryCommit('generation.stop'))
  }

  const worldId = editor.get().project.activeWorldId
  for (const { state, entityType, entityId, sourceProjectId, sourceWindowId } of worldId
    ? await listStoredWorldAssetGenerationStates(worldId)
    : []) {
    const asset = active.find((candidate) => getLinkedEntityId(candidate) === entityId)
    if (!worldId || !asset || !isGenerationRunning(state)) continue
    const taskId = taskOf(state)
    if (isDesktopMcpGeneration(state) || (taskId && !(await cancel(taskId)))) {
      stillRunning.add(asset.id)
      continue
    }
    const stopped = setFields({ ...state, ...stoppedImageGenerationPatch(state) })
    await upsertStoredWorldAssetGenerationState({ worldId, entityType, entityId, sourceProjectId, sourceWindowId, state: stopped })
  }
  const stoppedIds = new Set(active.map(({ id }) => id).filter((id) => !stillRunning.has(id)))
  if (editor.isOpen()) markAssetsIdle(editor, scriptWindowId, stoppedIds, stillRunning.size > 0)
}

function markAssetsIdle(editor: CanvasEditor, scriptWindowId: string, assetIds: ReadonlySet<string>, isAnyRunning: boolean) {
  const script = findScript(editor, scriptWindowId)?.data.script
  if (!script) return
  const settle = (assets: readonly GeneratedScriptAsset[]) =>
    assets.map((asset) =>
      assetIds.has(asset.id) && asset.generationStatus !== 'complete'
        ? setFields<GeneratedScriptAsset>({ ...asset, generationStatus: 'idle', generationError: undefined })
        : asset,
    )
  const settled = { ...script, characters: settle(script.characters), scenes: settle(script.scenes), props: settle(script.props) }
  editor.updateScriptNodeScriptWithoutHistory(scriptWindowId, settled, { assetPreparationStatus: isAnyRunning ? 'processing' : 'idle' })
}

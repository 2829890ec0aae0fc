import type { ScriptData } from '#schema/canvas/node-data'
import type { ScriptGenerationRequest } from '#schema/generation/text-requests'
import { toText } from '#schema/record-reading'
import { describeTaskProgress, type ScriptTask } from '#interface-rules/script-generation/run-state'
import type { CanvasEditor } from '../../workbench/editor/canvas-editor'
import { canResumeScriptRun, findScriptNode, guardScriptRun, liveScriptRuns, requestScript, whileRunIsLive } from './script-requests'

/** One grouping or asset audit of a node. */
export interface ScriptTaskRun {
  task: ScriptTask
  windowId: string
  runId: string
}

export const guardScriptTask = (editor: CanvasEditor, { task, windowId, runId }: ScriptTaskRun) =>
  guardScriptRun(editor, windowId, `${task}RunId`, runId)

/** Notes its progress in the node. When the node has a cloud task for this run, that is followed and no new one made. */
export function requestScriptTask(editor: CanvasEditor, taskRun: ScriptTaskRun, request: ScriptGenerationRequest) {
  const { task, windowId, runId } = taskRun
  const guard = guardScriptTask(editor, taskRun)
  const cloudTaskId = toText(guard.read()?.[`${task}TaskId`])
  const resumed = cloudTaskId ? ({ cloudTaskId, generationMode: 'cloud' } as const) : undefined
  return requestScript(editor, { ...request, windowId, runId, ...resumed }, (event) => guard.write(describeTaskProgress(task, event)))
}

interface TaskRecovery {
  resume: (run: ScriptTaskRun) => Promise<unknown>
  /** For a run whose answer is gone. */
  settle: (data: ScriptData) => void
}

/** Goes on with a task that the node says is running and that nobody here waits for. */
export function recoverScriptTask(editor: CanvasEditor, windowId: string, task: ScriptTask, { resume, settle }: TaskRecovery): void {
  const data = findScriptNode(editor, windowId)?.data
  if (data?.[`${task}Status`] !== 'processing') return
  const run = { task, windowId, runId: data[`${task}RunId`] ?? '' }
  if (!toText(run.runId)) return settle(data)
  if (liveScriptRuns(editor).has(run.runId)) return
  void whileRunIsLive(editor, run.runId, async () => {
    const canResume = await canResumeScriptRun(run.runId, toText(data[`${task}TaskId`])).catch(() => false)
    const current = guardScriptTask(editor, run).read()
    if (!current) return
    if (canResume) await resume(run)
    else settle(current)
  })
}

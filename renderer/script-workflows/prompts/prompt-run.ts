import type { ScriptPromptTask } from '#schema/canvas/node-data'
import { joinShownLooks } from '#schema/canvas/world-assets/named-strangers'
import type { VideoPromptOptimizationRequest } from '#schema/generation/text-requests'
import { setFields } from '#schema/production/set-fields'
import { PROMPT_SAVE_FAILED, recordPromptAnswer, recordPromptFailure, ShotChangedError } from '#interface-rules/script-prompts/index'
import { localizeUserError, readTechnicalErrorMessage } from '../../foundation/errors'
import { appToast } from '../../foundation/toasts'
import { notifyCloudCreditError } from '../../generation-controls'
import type { CanvasEditor } from '../../workbench/editor/canvas-editor'
import { readScriptData } from '../assets/prepare-assets'
import { persistScriptPromptUpdate, type ScriptPromptUpdate } from './prompt-commit'

export interface PromptRun {
  windowId: string
  shotId: string
  task: ScriptPromptTask
  /** Without one only the outcome of the earlier request is asked for, and the model is not called again. */
  request?: VideoPromptOptimizationRequest | undefined
}

/** By run id, when each ends. These belong to the page, since a run outlasts the editor that started it. */
const activeRuns = new Map<string, Promise<void>>()
/** By shot, the holder of its reservation: one that was cancelled no longer gives it back. */
const reserved = new Map<string, object>()

const keyOf = (editor: CanvasEditor, windowId: string, shotId: string) => [editor.get().project.id, windowId, shotId].join(':')

export const isPromptRunActive = ({ runId }: ScriptPromptTask) => activeRuns.has(runId)
export const isShotReserved = (editor: CanvasEditor, windowId: string, shotId: string) => reserved.has(keyOf(editor, windowId, shotId))

/** Keeps every other operation away from the shots until the answered function is called. */
export function reserveShots(editor: CanvasEditor, windowId: string, shotIds: readonly string[]): () => void {
  const keys = shotIds.map((shotId) => keyOf(editor, windowId, shotId))
  const holder = {}
  for (const key of keys) reserved.set(key, holder)
  return () => keys.forEach((key) => reserved.get(key) === holder && reserved.delete(key))
}

/** A run that is under way is joined, never sent twice. */
export function runPromptTask(editor: CanvasEditor, run: PromptRun): Promise<void> {
  const { runId } = run.task
  const known = activeRuns.get(runId)
  if (known) return known
  const isWaitedFor = () => activeRuns.get(runId) === end
  const end: Promise<void> = compose(editor, run)
    .catch((error) => {
      if (isWaitedFor()) throw error
    })
    .finally(() => isWaitedFor() && activeRuns.delete(runId))
  activeRuns.set(runId, end)
  return end
}

/** Frees the shots of runs that were cancelled. Their requests may go on, and the main process knows them. */
export function stopWaitingForPrompts(
  editor: CanvasEditor,
  windowId: string,
  tasks: readonly (readonly [string, ScriptPromptTask])[],
): void {
  for (const [shotId, { runId }] of tasks) if (activeRuns.delete(runId)) reserved.delete(keyOf(editor, windowId, shotId))
}

async function compose(editor: CanvasEditor, run: PromptRun): Promise<void> {
  const { windowId, shotId, task } = run
  const { project, t } = editor.get()
  const request = run.request ?? { prompt: '', workspaceId: project.workspaceId, resume: true }
  let holdsUsableAnswer = false
  try {
    const capabilities = window.tovan?.capabilities
    if (!capabilities) throw new Error(t('canvas.scriptDialog.prompts.compositionUnavailable'))
    const answer = await capabilities.optimizeVideoPrompt({ ...request, runId: task.runId }).catch((error) => {
      notifyCloudCreditError(error, run.request?.generationMode, t)
      throw error
    })
    holdsUsableAnswer = true
    await persistScriptPromptUpdate(editor, windowId, (data) => {
      holdsUsableAnswer = false
      const { activeWorld } = editor.get()
      const shownLooks = answer.notShown?.flatMap(({ looks = [] }) => looks) ?? []
      const script = data.script && activeWorld ? joinShownLooks(data.script, shownLooks, activeWorld) : data.script
      const answered = recordPromptAnswer({ ...data, script }, shotId, task, answer)
      holdsUsableAnswer = true
      return answered
    })
  } catch (cause) {
    const error = holdsUsableAnswer
      ? new Error(`${PROMPT_SAVE_FAILED} ${readTechnicalErrorMessage(cause)}`, { cause })
      : explain(editor, cause)
    const isRefused = cause instanceof ShotChangedError
    const failure = { message: readTechnicalErrorMessage(error), saveFailed: holdsUsableAnswer, isRefused }
    await recordOutcome(editor, windowId, (data) => recordPromptFailure(data, shotId, task, failure))
    throw error
  }
}

/** When the store takes nothing now, the open canvas keeps the outcome and saves it later. */
async function recordOutcome(editor: CanvasEditor, windowId: string, update: ScriptPromptUpdate) {
  try {
    await persistScriptPromptUpdate(editor, windowId, update)
  } catch (error) {
    console.error('[script-prompt] failed to persist task outcome', error)
    const known = editor.isOpen() && readScriptData(editor, windowId)
    const data = known && update(known)
    if (data) editor.updateWindowWithoutHistory(windowId, (node) => ({ ...node, data: setFields(data) }))
  }
}

/** Puts the refusal of a changed shot into the user's words. */
export function explain(editor: CanvasEditor, error: unknown): unknown {
  return error instanceof ShotChangedError ? new Error(editor.get().t('canvas.scriptDialog.prompts.changedWhileComposing')) : error
}

export function tellCompositionFailed(editor: CanvasEditor, error: unknown): void {
  // The canvas asks for the folder itself.
  if (!editor.isOpen() || readTechnicalErrorMessage(error) === 'WORKSPACE_WRITE_REQUIRED') return
  appToast.error(localizeUserError(error, editor.get().t, 'canvas.scriptDialog.prompts.compositionFailed'))
}

/** Waits for all, and says once when any has failed. Each shot shows its own error. */
export async function settleBatch(editor: CanvasEditor, runs: readonly Promise<void>[]): Promise<void> {
  const hasFailed = (await Promise.allSettled(runs)).some(({ status }) => status === 'rejected')
  if (hasFailed && editor.isOpen()) appToast.error(editor.get().t('canvas.scriptDialog.prompts.batchCompositionFailed'))
}

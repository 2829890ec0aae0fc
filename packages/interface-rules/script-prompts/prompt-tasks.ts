import type { ScriptData, ScriptPromptTask, ScriptPromptTasks } from '#schema/canvas/node-data'
import type { GeneratedScript, GeneratedScriptShot } from '#schema/production/generated-script'
import { setFields } from '#schema/production/set-fields'
import { isScriptShotPromptReady } from '../script-state/index'
import { createScriptShotStoryboardSignature } from './storyboard-signature'

export const PROMPT_RESULT_MISSING = '[PROMPT_GENERATION_RESULT_MISSING]'
export const PROMPT_SAVE_FAILED = '[PROMPT_RESULT_SAVE_FAILED]'

/** Every writer of the tasks goes through here, so that their summary never disagrees with them. */
export function withScriptPromptTasks(data: ScriptData, tasks: ScriptPromptTasks): ScriptData {
  const live = listLivePromptTasks({ promptCompositionTasks: tasks })
  const isComposing = live.length > 0
  const mode = live.some(([, task]) => task.billingBatch) ? 'batch' : 'single'
  return {
    ...data,
    promptCompositionTasks: tasks,
    promptCompositionStatus: isComposing ? 'processing' : data.script?.shots.every(isScriptShotPromptReady) ? 'succeeded' : 'idle',
    promptCompositionMode: isComposing ? mode : undefined,
    promptCompositionRunId: live[0]?.[1].runId,
    promptCompositionShotIds: isComposing ? live.map(([shotId]) => shotId) : undefined,
  }
}

export function withoutScriptPromptTask(data: ScriptData, shotId: string): ScriptData {
  const { [shotId]: _ended, ...tasks } = data.promptCompositionTasks ?? {}
  return withScriptPromptTasks(data, tasks)
}

/**
 * The user no longer waits for these. The prompts of a batch are paid as one when its first is sent, so the next composition uses the
 * items of those that were stopped. A task that another run has replaced stays.
 */
export function withStoppedPromptTasks(
  data: ScriptData,
  stopped: readonly (readonly [shotId: string, task: ScriptPromptTask])[],
): ScriptData {
  const ended = stopped.filter(([shotId, { runId }]) => data.promptCompositionTasks?.[shotId]?.runId === runId)
  const paid = ended.filter(([, task]) => task.billingBatch && !task.saveFailed)
  const kept = paid.length > 0 ? { ...data, interruptedPromptTasks: { ...data.interruptedPromptTasks, ...Object.fromEntries(paid) } } : data
  return ended.reduce((next, [shotId]) => withoutScriptPromptTask(next, shotId), kept)
}

export function listLivePromptTasks({ promptCompositionTasks = {} }: ScriptData): [shotId: string, task: ScriptPromptTask][] {
  return Object.entries(promptCompositionTasks).filter(([, task]) => !task.saveFailed)
}

export const getComposingShotIds = (data: ScriptData): Set<string> => new Set(listLivePromptTasks(data).map(([shotId]) => shotId))

/** Gives up the held answers whose shots are gone. The same data when there is none. Of a shot that has changed it is paid for all the same. */
export function discardStaleScriptPromptResults(data: ScriptData): ScriptData {
  const stale = Object.entries(data.promptCompositionTasks ?? {}).filter(([shotId, task]) => task.saveFailed && !findShot(data, shotId))
  return stale.reduce((next, [shotId]) => withoutScriptPromptTask(next, shotId), data)
}

export function fitsPromptTask(
  script: GeneratedScript | undefined,
  shotId: string,
  task: Pick<ScriptPromptTask, 'sourceSignature'>,
): boolean {
  const shot = script?.shots.find(({ id }) => id === shotId)
  return shot !== undefined && createScriptShotStoryboardSignature(shot, script) === task.sourceSignature
}

export const findShot = ({ script }: ScriptData, shotId: string) => script?.shots.find(({ id }) => id === shotId)

export function replaceScriptShot(script: GeneratedScript, shot: GeneratedScriptShot): GeneratedScript {
  return { ...script, shots: script.shots.map((other) => (other.id === shot.id ? shot : other)) }
}

export function patchScriptShot(data: ScriptData, shotId: string, patch: Partial<GeneratedScriptShot>): ScriptData {
  const shot = findShot(data, shotId)
  return data.script && shot ? { ...data, script: replaceScriptShot(data.script, setFields({ ...shot, ...patch })) } : data
}

/** A new error shows even when its text repeats one that was hidden. */
export function clearScriptPromptErrorDismissal(data: ScriptData, shotId: string): ScriptData {
  const { [shotId]: hidden, ...promptDismissedErrors } = data.promptDismissedErrors ?? {}
  return hidden === undefined ? data : { ...data, promptDismissedErrors }
}

export function withShotPromptError(data: ScriptData, shotId: string, finalPromptError: string): ScriptData {
  return patchScriptShot(clearScriptPromptErrorDismissal(data, shotId), shotId, { finalPromptError })
}

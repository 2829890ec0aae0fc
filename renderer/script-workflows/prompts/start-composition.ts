import type { ScriptData } from '#schema/canvas/node-data'
import { resolveWorldStyleProfile } from '#schema/production/styles/world-style-resolution'
import {
  buildScriptShotPromptOptimizationInput,
  discardStaleScriptPromptResults,
  findHopelessRetry,
  fitsPromptTask,
  getComposingShotIds,
  giveUpHopelessRetries,
  planPromptStart,
  type PromptStart,
  recordPromptStart,
  resolveScriptGenerationSelection,
  ShotChangedError,
} from '#interface-rules/script-prompts/index'
import { getScriptWorkflowActionState, getUncomposedScriptShots, isScriptShotPromptUnclear } from '#interface-rules/script-state/index'
import { appToast } from '../../foundation/toasts'
import { getStoredWorld } from '../../library/worlds/stored-worlds'
import type { CanvasEditor } from '../../workbench/editor/canvas-editor'
import { readScriptData } from '../assets/prepare-assets'
import { persistScriptPromptUpdate } from './prompt-commit'
import {
  explain,
  findStoppedPromptTask,
  isShotReserved,
  type PromptRun,
  reserveShots,
  runPromptTask,
  settleBatch,
  tellCompositionFailed,
} from './prompt-run'

const START_ATTEMPTS = 3

/** Composes the prompt of one shot, or without `shotId` every prompt that isn't ready. Resolves when all have ended. */
export async function startComposition(
  editor: CanvasEditor,
  windowId: string,
  shotId?: string,
  attempts: number = START_ATTEMPTS,
): Promise<void> {
  const data = readScriptData(editor, windowId)
  const script = data?.script
  if (!script) return
  const { t, generationModeDefault } = editor.get()
  const wanted = shotId === undefined ? getUncomposedScriptShots(script) : script.shots.filter(({ id }) => id === shotId)
  const candidates = shotId === undefined ? wanted.filter((shot) => !isScriptShotPromptUnclear(shot)) : wanted
  if (candidates.length < wanted.length && attempts === START_ATTEMPTS && editor.isOpen())
    appToast.warning(t('canvas.scriptDialog.prompts.unclearLeftOut'), { duration: 10_000 })
  const hopeless = findHopelessRetry(data, candidates)
  if (hopeless) {
    const shotIds = candidates.map(({ id }) => id)
    await persistScriptPromptUpdate(editor, windowId, (stored) => giveUpHopelessRetries(stored, shotIds))
    throw new Error(hopeless)
  }

  const composing = getComposingShotIds(data)
  const shots = candidates.filter(({ id }) => !composing.has(id) && !isShotReserved(editor, windowId, id))
  if (shots.length === 0) return
  const inCloud = resolveScriptGenerationSelection(data, generationModeDefault).generationMode === 'cloud'
  // What goes on although it was cancelled is taken up again, and not bought once more.
  const underWay = shots.flatMap(({ id }) => {
    const task = findStoppedPromptTask(editor, windowId, id)
    return task && fitsPromptTask(script, id, task) ? [[id, task] as const] : []
  })
  const promptCompositionTasks = { ...data.promptCompositionTasks, ...Object.fromEntries(underWay) }
  const start = planPromptStart(
    { ...data, script, promptCompositionTasks },
    shots,
    inCloud ? (shotId === undefined ? 'batch' : 'shot') : undefined,
  )
  const [timelineError] = start.timelineErrors.map(({ message }) => new Error(message))
  if (start.targets.some(({ shot }) => shot) && !getScriptWorkflowActionState(data).promptCompositionDependenciesReady) {
    throw new Error(t('canvas.nodeTopBar.disabled.scriptAssetsNotReady'))
  }

  const releases = new Map(start.targets.map((target) => [target.shotId, reserveShots(editor, windowId, [target.shotId])]))
  try {
    const planned = await planRuns(editor, windowId, data, start)
    if (!(await persistScriptPromptUpdate(editor, windowId, (stored) => recordPromptStart(stored, start)))) return
    if (timelineError && planned.length === 0) throw timelineError
    if (timelineError) tellCompositionFailed(editor, timelineError)
    // A prompt that has arrived can be edited while the others are still being composed.
    const runs = planned.map((run) => runPromptTask(editor, run).finally(releases.get(run.shotId)))
    releases.clear()
    await (shotId === undefined ? settleBatch(editor, runs) : Promise.all(runs))
  } catch (error) {
    // Nothing has been sent yet. While the script's assets are being made, it changes often.
    if (error instanceof ShotChangedError && attempts > 1) {
      for (const release of releases.values()) release()
      releases.clear()
      return await startComposition(editor, windowId, shotId, attempts - 1)
    }
    await persistScriptPromptUpdate(editor, windowId, (stored) => {
      const next = discardStaleScriptPromptResults(stored)
      return next === stored ? undefined : next
    }).catch((failure) => console.error('[script-prompt] failed to invalidate stale result', failure))
    throw explain(editor, error)
  } finally {
    for (const release of releases.values()) release()
  }
}

async function planRuns(editor: CanvasEditor, windowId: string, data: ScriptData, { script, targets }: PromptStart): Promise<PromptRun[]> {
  const { project, locale, generationModeDefault } = editor.get()
  const world = project.activeWorldId && targets.some(({ shot }) => shot) ? await getStoredWorld(project.activeWorldId) : null
  const style = world && resolveWorldStyleProfile(world.world.style).profile
  return targets.map(({ shotId, task, shot }) => ({
    ...{ windowId, shotId, task },
    request:
      shot &&
      buildScriptShotPromptOptimizationInput({
        ...{ shot, script, workspaceId: project.workspaceId },
        ...resolveScriptGenerationSelection(data, generationModeDefault),
        locale: locale === 'zh' ? 'zh' : 'en',
        billingPurpose: task.billingBatch ? 'script_prompt_batch' : 'script_shot_regeneration',
        billingBatch: task.billingBatch,
        sourceInstruction: data.prompt,
        stylePrompt: style?.stylePrompt,
        styleNegativePrompt: style?.negativePrompt,
      }),
  }))
}

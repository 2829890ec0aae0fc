import type { PromptRunCancellation } from '#schema/generation/results'
import { isEqual } from '#schema/is-equal'
import type { GeneratedScriptMentionRef, GeneratedScriptShot } from '#schema/production/generated-script'
import {
  createUserPromptUpdate,
  findShot,
  recordErrorDismissal,
  recordPromptEdit,
  ShotChangedError,
  undoScriptShotPromptGeneration,
  withStoppedPromptTasks,
} from '#interface-rules/script-prompts/index'
import { canUndoScriptShotPromptGeneration, getUncomposedScriptShots, isScriptShotPromptUnclear } from '#interface-rules/script-state/index'
import type { CanvasEditor } from '../../workbench/editor/canvas-editor'
import { createNodeDialogState } from '../../workbench/features/feature-state'
import { perEditor } from '../../workbench/features/per-editor'
import { readScriptData } from '../assets/prepare-assets'
import { persistScriptPromptUpdate, type ScriptPromptUpdate } from './prompt-commit'
import { explain, isShotReserved, reserveShots, stopWaitingForPrompts, tellCompositionFailed } from './prompt-run'
import { startComposition } from './start-composition'

/** The node whose prompts would replace some that were written by hand, and the numbers of their clips. */
export const pendingPromptReplacement = createNodeDialogState<{ windowId: string; clips: readonly number[] }>()

/** The final video prompts of a script's shots. Each action takes the id of the script node. */
export const scriptPromptActions = perEditor(createScriptPromptActions)

function createScriptPromptActions(editor: CanvasEditor) {
  const readShot = (windowId: string, shotId: string) => findShot(readScriptData(editor, windowId) ?? {}, shotId)

  async function commitForShot(windowId: string, shotId: string, update: ScriptPromptUpdate, options?: { isEdit: boolean }) {
    if (isShotReserved(editor, windowId, shotId)) throw new ShotChangedError(shotId)
    return persistScriptPromptUpdate(editor, windowId, update, options).finally(reserveShots(editor, windowId, [shotId]))
  }

  async function editPrompt(windowId: string, shotId: string, edit: (shot: GeneratedScriptShot) => GeneratedScriptShot) {
    const update: ScriptPromptUpdate = (data) => recordPromptEdit(data, shotId, edit)
    const isSaved = await commitForShot(windowId, shotId, update, { isEdit: true }).catch((error) => {
      throw explain(editor, error)
    })
    if (!isSaved) throw new Error(editor.get().t('common.errors.notFound'))
  }

  const composeAllScriptPromptsById = (windowId: string): Promise<void> =>
    startComposition(editor, windowId).catch((error) => tellCompositionFailed(editor, error))

  return {
    /** Tells the user of a failure, and rejects with it too. */
    composeShotPromptById: (windowId: string, shotId: string): Promise<void> =>
      startComposition(editor, windowId, shotId).catch((error) => {
        tellCompositionFailed(editor, error)
        throw error
      }),

    composeAllScriptPromptsById,

    /** Asks first if that replaces what somebody has written. */
    requestAllScriptPromptsById(this: void, windowId: string) {
      const script = readScriptData(editor, windowId)?.script
      const isReplaced = (shot: GeneratedScriptShot) => shot.finalPromptSource === 'user' && !isScriptShotPromptUnclear(shot)
      const clips = script ? getUncomposedScriptShots(script).flatMap((shot) => (isReplaced(shot) ? shot.index : [])) : []
      if (clips.length > 0) pendingPromptReplacement.set(editor, { windowId, clips })
      else void composeAllScriptPromptsById(windowId)
    },

    confirmPromptReplacement(this: void) {
      const pending = pendingPromptReplacement.get(editor)
      pendingPromptReplacement.set(editor, null)
      if (pending) void composeAllScriptPromptsById(pending.windowId)
    },

    async cancelAllScriptPromptsById(this: void, windowId: string): Promise<PromptRunCancellation> {
      const tasks = Object.entries(readScriptData(editor, windowId)?.promptCompositionTasks ?? {})
      if (tasks.length === 0) return { canceledBeforeSubmission: 0, stoppedWaiting: 0 }
      const counts = await window.tovan?.capabilities.cancelPromptGenerationRuns(tasks.map(([, { runId }]) => runId))
      await persistScriptPromptUpdate(editor, windowId, (data) => withStoppedPromptTasks(data, tasks))
      stopWaitingForPrompts(editor, windowId, tasks)
      return counts ?? { canceledBeforeSubmission: 0, stoppedWaiting: tasks.length }
    },

    saveShotPromptById: (
      windowId: string,
      shotId: string,
      text: string,
      mentionRefs?: GeneratedScriptMentionRef[],
      { isOverUnseen = false } = {},
    ): Promise<void> =>
      editPrompt(windowId, shotId, (shot) => ({
        ...shot,
        ...createUserPromptUpdate(shot, isOverUnseen, text, mentionRefs ?? shot.finalPromptMentionRefs),
      })),

    undoShotPromptById(this: void, windowId: string, shotId: string): Promise<void> {
      const shown = readShot(windowId, shotId)
      return editPrompt(windowId, shotId, (shot) => {
        const isAsShown = shown && shown.finalPrompt === shot.finalPrompt && isEqual(shown.finalPromptPrevious, shot.finalPromptPrevious)
        if (!isAsShown || !canUndoScriptShotPromptGeneration(shot)) throw new ShotChangedError(shotId)
        return undoScriptShotPromptGeneration(shot)
      })
    },

    async dismissShotPromptErrorById(this: void, windowId: string, shotId: string): Promise<void> {
      const error = readShot(windowId, shotId)?.finalPromptError
      if (!error || isShotReserved(editor, windowId, shotId)) return
      await commitForShot(windowId, shotId, (data) => recordErrorDismissal(data, shotId, error))
    },
  }
}

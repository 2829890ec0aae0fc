/*
 * Has a text model plan which shots go together in a clip, applies the plan to the script and
 * records the task's state in the node. groupShots starts a task under a new run id and recover
 * continues one that was cut off; both lead to group. The guard for the run id is read before the
 * request and again after it, so an answer for a run that the node no longer names is dropped. A
 * failed attempt doesn't mark the node as failed while an earlier grouping still holds.
 */
import { isSameWork } from '#schema/canvas/replaced-work/index'
import type { GeneratedScript } from '#schema/production/generated-script'
import type { ScriptGenerationRequest } from '#schema/generation/text-requests'
import { createRandomUuid } from '#schema/random-uuid'
import { toTexts } from '#schema/record-reading'
import {
  canGroupScriptShots,
  createScriptShotGroupingRequest,
  evaluateScriptShotGrouping,
  fitScriptShotGroupingPlanToDuration,
} from '#schema/scripts/grouping/shot-grouping'
import type { ScriptShotGroupingCapabilities } from '#schema/scripts/grouping/shot-grouping-capabilities'
import type { ScriptShotGroupingPlan } from '#schema/scripts/grouping/shot-grouping-plan'
import type { TextLanguage } from '#schema/text-language'
import { describeTaskEnd, describeTaskStart, describeTaskSuccess } from '#interface-rules/script-generation/run-state'
import { carryUnitPrompts } from '#interface-rules/script-generation/shot-identities'
import { isScriptNodeGenerationActive } from '#interface-rules/script-state/index'
import { localizeUserError } from '../../foundation/errors'
import type { Translate } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { appToast } from '../../foundation/toasts'
import { keepReplacedWork } from '../../library/replaced-work/keep-replaced-work'
import type { CanvasEditor } from '../../workbench/editor/canvas-editor'
import { perEditor } from '../../workbench/features/per-editor'
import { replaceScript, saveReplacedScript } from '../generation/replace-script'
import { describeScriptModel, findScriptNode, savePaidWork, whileRunIsLive } from '../generation/script-requests'
import { guardScriptTask, recoverScriptTask, requestScriptTask, type ScriptTaskRun } from '../generation/script-tasks'
import { readShotGroupingCapabilities } from './grouping-limits'

export interface ShotGroupingFailure {
  error: string
  /** False when an earlier grouping still holds, so that the node has no failure to show. */
  isShownOnNode: boolean
}

/**
 * Only the language is required, as the request is built from it; the other fields are passed on
 * as they are.
 */
export type GroupingModel = Partial<ScriptGenerationRequest> & { locale: TextLanguage }

/**
 * Keeps the message short when a plan gives a reason for each of many groups.
 */
const SHOWN_REASON_COUNT = 3

/** A text model gathers a storyboard's rows into clips. */
export const shotGrouping = perEditor((editor) => {
  // Answers undefined both on success and when the run has lost its node, so a caller can't tell
  // these apart. A failure is returned only if it could still be written under this run.
  async function group(run: ScriptTaskRun, hadGrouping: boolean): Promise<ShotGroupingFailure | undefined> {
    const guard = guardScriptTask(editor, run)
    const data = guard.read()
    if (!data?.script) return undefined
    try {
      const model = describeScriptModel(editor, data)
      // Read once and used for the check, the request and the applying, so that the plan is judged
      // by the limits it was asked for.
      const limits = await readShotGroupingCapabilities(model.generationMode)
      assertShotsFitClips(data.script, limits, editor.get().t)
      const plan = await requestShotGroupingPlan(editor, run, data.script, model, limits)
      // The script may have been edited while the model worked, so the plan is applied to the
      // present one. If its rows no longer match, applyShotGroupingPlan throws and the attempt
      // ends as a failure.
      const current = guard.read()
      if (!current?.script) return undefined
      const { script } = current
      const outcome = applyShotGroupingPlan(script, plan, limits)
      const change = { scriptWindowId: run.windowId, previousScript: script, nextScript: carryUnitPrompts(outcome.script, script) }
      const isChanged = !isSameWork('script', { script }, { script: change.nextScript })
      // Has to come before replaceScript, because it takes the node as it stands, with the script
      // about to be replaced. An unchanged script leaves nothing to keep.
      if (isChanged) keepReplacedWork(editor.get(), findScriptNode(editor, run.windowId))
      // The task's success is passed in with the new script, so the node gets both from the same
      // call.
      saveReplacedScript(editor, run.windowId, replaceScript(editor, change, describeTaskSuccess('shotGrouping', current)), run.runId)
      savePaidWork(editor)
      announce(outcome, plan, editor.get().t)
      return undefined
    } catch (cause) {
      const error = describeGroupingFailure(cause, editor.get().t)
      // With an earlier grouping the status goes back to succeeded, and the error reaches the user
      // only through the returned value.
      const end = hadGrouping ? describeTaskEnd('shotGrouping', 'succeeded') : describeTaskEnd('shotGrouping', 'failed', error)
      return guard.write(end) ? { error, isShownOnNode: !hadGrouping } : undefined
    }
  }

  return {
    /** Tells the user of a success, and answers a failure. */
    async groupShots(windowId: string): Promise<ShotGroupingFailure | undefined> {
      // This reading from before the start is also used below to see whether a grouping existed.
      // Afterwards the status is processing and no longer tells.
      const data = findScriptNode(editor, windowId)?.data
      if (!data?.script?.shots.length || isScriptNodeGenerationActive(data)) return undefined
      // One grouping at a time: a second request while one is processing is ignored, and so is one
      // made during prompt composition.
      if (data.shotGroupingStatus === 'processing' || data.promptCompositionStatus === 'processing') return undefined
      const runId = `script-dialog:shot-grouping:${createRandomUuid()}`
      // The run is live before the node names it. Otherwise the recovery set off by that very
      // change would take it for an interrupted one.
      return whileRunIsLive(editor, runId, () => {
        editor.updateWindowDataWithoutHistory(windowId, describeTaskStart('shotGrouping', runId))
        return group({ task: 'shotGrouping', windowId, runId }, data.shotGroupingStatus === 'succeeded')
      })
    },

    recover(windowId: string) {
      // After an interruption the status only says processing, so the script itself must show
      // whether an earlier grouping holds: it needs editorial shots, and segments on every shot.
      // If two of three shots have segments, it doesn't count as grouped.
      const isGrouped = (script = findScriptNode(editor, windowId)?.data.script) =>
        Boolean(script?.editorialShots?.length && script.shots.every((shot) => shot.timelineSegments?.length))
      recoverScriptTask(editor, windowId, 'shotGrouping', {
        // Checked when the run resumes and not when recovery began, since the script may change
        // during the wait between.
        resume: (run) => group(run, isGrouped()),
        // Writes without a guard, which holds because recoverScriptTask calls it directly after
        // reading the node, with no wait between.
        settle() {
          const interrupted = editor.get().t('canvas.scriptDialog.prompts.groupShotsInterrupted')
          const end = isGrouped() ? describeTaskEnd('shotGrouping', 'succeeded') : describeTaskEnd('shotGrouping', 'failed', interrupted)
          editor.updateWindowDataWithoutHistory(windowId, end)
        },
      })
    },
  }
})

/** To be asked before a model is paid for a plan. */
export function assertShotsFitClips(script: GeneratedScript, limits: ScriptShotGroupingCapabilities, t: Translate): void {
  if (!canGroupScriptShots(script, limits)) throw new Error(t('canvas.scriptDialog.prompts.groupShotsTooLong'))
}

export async function requestShotGroupingPlan(
  editor: CanvasEditor,
  run: ScriptTaskRun,
  script: GeneratedScript,
  model: GroupingModel,
  capabilities: ScriptShotGroupingCapabilities,
): Promise<ScriptShotGroupingPlan> {
  const request = createScriptShotGroupingRequest({ script, locale: model.locale, capabilities })
  // The grouping request is spread last, so its fields win over those of the model. The run and
  // window ids are set by requestScriptTask.
  const { shotGroupingPlan } = await requestScriptTask(editor, run, { ...model, ...request })
  // An answer without a plan is treated as an error, so that the task ends as failed instead of
  // staying in progress.
  if (!shotGroupingPlan) throw new Error('Script shot grouping response did not include a grouping plan.')
  return shotGroupingPlan
}

/** Groups that are too long for a clip are split. Throws when the plan doesn't name the script's rows. */
export function applyShotGroupingPlan(script: GeneratedScript, plan: ScriptShotGroupingPlan, limits: ScriptShotGroupingCapabilities) {
  // If fitting gives nothing, the evaluation is skipped and the same error is thrown as for a plan
  // that fails it.
  const fitted = fitScriptShotGroupingPlanToDuration(script, plan, limits)
  const outcome = fitted && evaluateScriptShotGrouping(script, fitted, limits)
  if (!outcome) throw new Error('Script shot grouping response did not preserve source shot lineage.')
  return outcome
}

export const describeGroupingFailure = (error: unknown, t: Translate): string =>
  localizeUserError(error, t, 'canvas.scriptDialog.prompts.groupShotsFailed')

function announce(
  { kind, sourceShotCount, groupCount }: ReturnType<typeof applyShotGroupingPlan>,
  plan: ScriptShotGroupingPlan,
  t: Translate,
) {
  // Twelve shots gathered into five clips are announced as from 12 to 5. Any other kind means that
  // the shots were kept as they were, which is told as information and not as an error.
  if (kind === 'grouped') {
    appToast.success(interpolateMessage(t('canvas.scriptDialog.prompts.groupShotsSuccess'), { from: sourceShotCount, to: groupCount }))
    return
  }
  // Of five reasons the first three are shown, joined into one line; with none, the message stands
  // without a suffix.
  const reasons = toTexts(plan.groups.map(({ reason }) => reason)).slice(0, SHOWN_REASON_COUNT)
  const suffix = reasons.length > 0 ? t('canvas.scriptDialog.prompts.groupShotsRetainedReasons') + reasons.join('；') : ''
  appToast.info(t('canvas.scriptDialog.prompts.groupShotsRetained') + suffix)
}

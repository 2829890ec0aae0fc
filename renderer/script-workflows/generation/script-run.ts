/*
 * Orders a script for a node, follows it until the answer is handed to completion, and takes up
 * runs that a node names but nobody here awaits. New and recovered runs share two steps: followRun
 * marks the run id as live and turns an error into node state and a message, and generate builds
 * and sends the request. The node's generationRunId ties them together, since reads and writes
 * through the guard do nothing once the node names another run. A signature of the order lets a
 * later start take over the id of an interrupted cloud run.
 */
import { getScriptSourceRefs } from '#schema/canvas/generation-inputs/index'
import { isUnconfirmedCloudFailure } from '#schema/canvas/generation-state/cloud-task-recovery'
import type { CanvasNode, ScriptData } from '#schema/canvas/node-data'
import type { ScriptGenerationRequest } from '#schema/generation/text-requests'
import { toText } from '#schema/record-reading'
import {
  createScopedScriptWorldContext,
  createScriptAssetSourceSignature,
  createScriptWorldReuseScope,
} from '#interface-rules/script-generation/reuse-scope'
import { describeScriptProgress, getScriptGenerationFailureState, NO_SCRIPT_RUN } from '#interface-rules/script-generation/run-state'
import { renderScriptSourceText } from '#interface-rules/script-generation/script-request'
import { createNovelAssetExtractionWorldContext } from '#schema/worlds/world-identity-context'
import { localizeUserError, readTechnicalErrorCode, readTechnicalErrorMessage } from '../../foundation/errors'
import { appToast } from '../../foundation/toasts'
import { notifyCloudCreditError } from '../../generation-controls'
import type { CanvasEditor } from '../../workbench/editor/canvas-editor'
import { writtenScripts } from '../../workbench/features/script-generation-slots'
import { completeScriptGenerationRun } from './script-completion'
import { describeScriptOrder, isScriptWritten } from './script-order'
import {
  canResumeScriptRun,
  describeScriptModel,
  guardScriptRun,
  liveScriptRuns,
  requestScript,
  savePaidWork,
  type ScriptRunGuard,
  whileRunIsLive,
} from './script-requests'

type ScriptNode = CanvasNode<'script'>
/**
 * What a node keeps of an interrupted cloud run: its id, and the signature that a later order must
 * match to use that id again.
 */
type CloudOrder = NonNullable<ScriptData['interruptedCloudRun']>

/** Has the node's story written as a script. Tells the user itself how it went. */
export async function runScriptGeneration(editor: CanvasEditor, node: ScriptNode): Promise<void> {
  const generationStartedAt = new Date().toISOString()
  const { interruptedCloudRun: earlier } = node.data
  const orderSignature = signOrder(editor, node)
  // The same order as the interrupted one takes its run id again, which lets requestScript ask for
  // the answer under the old id. Any changed input gives another signature, and so a new id made
  // of the node's id and the start time.
  const generationRunId = earlier?.orderSignature === orderSignature ? earlier.runId : `${node.id}:${generationStartedAt}`
  // NO_SCRIPT_RUN comes first, so the fields after it win. The mode is stored as resolved now,
  // because a later recovery must not depend on a default that has changed since.
  const start: ScriptData = {
    ...NO_SCRIPT_RUN,
    status: 'processing',
    prompt: node.data.prompt ?? '',
    generationMode: describeScriptModel(editor, node.data).generationMode,
    spreadsheetImportJob: undefined,
    generationRunId,
    generationStartedAt,
    sourceRefs: getScriptSourceRefs(node, editor.documentRef.current).map(({ text: _text, ...ref }) => ref),
  }
  // The delete stands first on purpose: it uses up the node's mark in either mode, while only a
  // cloud run goes on to claim that its storyboard is written.
  const isWritten = writtenScripts(editor).delete(node.id) && start.generationMode === 'cloud'
  await followRun(editor, node.id, { runId: generationRunId, orderSignature }, async () => {
    // Nothing is ordered unless the node has taken the run id, for without it the guard would drop
    // progress and result.
    if (!editor.updateWindowDataWithoutHistory(node.id, start)) return
    savePaidWork(editor)
    // The node passed in is a snapshot from before the update, so the start data is merged into it
    // here.
    await generate(editor, { ...node, data: { ...node.data, ...start } }, generationRunId, isWritten)
  })
}

/** Takes up a run that a closed page has left behind, but never buys it again. */
export function recoverScriptGeneration(editor: CanvasEditor, node: ScriptNode): void {
  const { id, data } = node
  const { generationRunId: runId = '' } = data
  const { t } = editor.get()
  const interrupted = (current: ScriptData) =>
    getScriptGenerationFailureState(current, { error: t('canvas.prompt.errors.generationInterrupted') })
  const isActive = data.status === 'queued' || data.status === 'processing'
  // An active node without a run id has nothing to ask for again, so it is ended at once. A failed
  // node that still holds a script goes through the same failure state.
  if ((data.status === 'failed' && data.script) || (isActive && !toText(runId)))
    editor.updateWindowDataWithoutHistory(id, interrupted(data))
  else if (isActive && !liveScriptRuns(editor).has(runId)) {
    // Signed before the waits below, so the signature fits the node that was found interrupted and
    // not a later edit of it.
    const order = { runId, orderSignature: signOrder(editor, node) }
    // The id becomes live synchronously, before the first wait, so another recovery pass over the
    // same node finds it and doesn't follow the run twice.
    void followRun(editor, id, order, async () => {
      const run = guardScriptRun(editor, id, 'generationRunId', runId)
      const canResume = await canResumeScriptRun(runId, readCloudTaskId(data))
      // Asked only when the run itself can't be resumed. A check that fails counts as not written,
      // which leads to an interrupted or lost run and not to a new purchase.
      const isWritten = !canResume && (await isScriptWritten(editor, asOrdered(node)).catch(() => false))
      // Both checks wait, and meanwhile the node may have been deleted or given another run. From
      // here on only the fresh data counts.
      const current = run.read()
      if (!current) return
      if (canResume || isWritten) return generate(editor, { ...node, data: current }, runId, isWritten)
      if (current.generationMode === 'cloud') {
        // The order stays with the node, so that runScriptGeneration can pick up this run id if
        // the user orders the same again.
        run.write({ ...interrupted(current), interruptedCloudRun: order })
        // Beside the script that it holds the node shows no failure.
        if (current.script) appToast.warning(t('canvas.prompt.errors.generationInterrupted'))
        return
      }
      // What the answer lacks is bought again: a node says so even beside the script that it holds.
      const error = t('canvas.prompt.errors.scriptAnswerLost')
      const generationErrorCode = 'SCRIPT_ANSWER_LOST'
      // The error and its code come after the spread, so they stand whatever the failure state
      // chose for a node with a script.
      run.write({ ...getScriptGenerationFailureState(current, { error }), error, generationErrorCode })
      if (current.script) appToast.warning(t('canvas.prompt.errors.generationInterrupted'), { description: error })
    })
  }
}

/**
 * Errors of the work end here, so callers may leave the promise unawaited. They are written to the
 * node only while it still names this run.
 */
async function followRun(editor: CanvasEditor, windowId: string, order: CloudOrder, work: () => Promise<void>) {
  try {
    await whileRunIsLive(editor, order.runId, work)
  } catch (error) {
    // With the project closed the node is left as it is, still naming its run, and recovery can
    // take that up on the next opening.
    if (!editor.isOpen()) return
    const { t } = editor.get()
    const run = guardScriptRun(editor, windowId, 'generationRunId', order.runId)
    const data = run.read()
    // Nobody waits for it any more.
    if (!data) return
    const failure = { error: readTechnicalErrorMessage(error), errorCode: readTechnicalErrorCode(error) ?? undefined }
    // A task that has ended in the cloud would only fail again under its id.
    const isUnconfirmed =
      data.generationMode === 'cloud' && data.generationProviderStatus !== 'failed' && isUnconfirmedCloudFailure(failure.error)
    // Written in both cases: undefined removes an older order, so the next start gets a new run id
    // instead of one whose task has ended.
    run.write({ ...getScriptGenerationFailureState(data, failure), interruptedCloudRun: isUnconfirmed ? order : undefined })
    // A true answer ends the handling here, so the general message isn't shown as well.
    if (notifyCloudCreditError(error, data.generationMode, t)) return
    appToast.errorFrom(error, localizeUserError(error, t, 'common.errors.generationFailed'))
  }
}

/** The mode that the run began in: the default may have changed, or not be known yet. */
const asOrdered = (node: ScriptNode): ScriptNode => ({ ...node, data: { ...node.data, generationModeSelectionSource: 'manual' } })

/** Whose storyboard is written already buys no other one. */
async function generate(editor: CanvasEditor, node: ScriptNode, runId: string, isWritten: boolean) {
  const { id: windowId, data } = node
  const { script: existingScript } = data
  const run = guardScriptRun(editor, windowId, 'generationRunId', runId)
  // Describing the order waits, so the run is checked again on the next line, before anything is
  // requested for a node that has moved on.
  const { worldBundle, writer, limits, order } = await describeScriptOrder(editor, asOrdered(node))
  if (!run.read()) return

  const document = editor.documentRef.current
  const { prompt, sourceText } = order
  const assetSourceSignature = createScriptAssetSourceSignature(sourceText, prompt)
  // Compares the story as it reads now with the one that the node's data was signed for. Only when
  // they match does the old script count as the previous one for reuse.
  const isSameStory = data.assetSourceSignature === assetSourceSignature
  const scope = createScriptWorldReuseScope({
    ...{ document, scriptWindowId: windowId, existingScript, worldBundle },
    previousScript: isSameStory ? existingScript : undefined,
    sourceText: [sourceText, prompt].filter(Boolean).join('\n'),
  })
  // The scoped context comes after the writer's fields, so it replaces any world context among
  // them.
  const model = {
    ...writer,
    worldContext: createScopedScriptWorldContext(createNovelAssetExtractionWorldContext(worldBundle), scope),
    windowId,
  }
  // Later fields win: the model's over the order's, then the run id. A cloud task id, when there
  // is one, makes this a request for an existing task.
  const request: ScriptGenerationRequest = {
    ...order,
    ...model,
    runId,
    cloudTaskId: readCloudTaskId(data),
    ...(isWritten && { isWritten }),
  }
  // Listening starts before the request and stops when it settles, whether with an answer or an
  // error.
  const stopTelling = tellWhetherWaited(editor, run, runId)
  const result = await requestScript(editor, request, (event) => run.write(describeScriptProgress(event))).finally(stopTelling)
  const story = { assetSourceSignature, isSameStory, scope }
  // The guard goes along with the result, as the node may have changed while the answer was
  // awaited.
  await completeScriptGenerationRun(editor, { windowId, runId, run, ...story, worldBundle, model, limits, request, result })
}

/** A script whose node was stopped or deleted is paid for all the same, and kept for the next order of it. */
function tellWhetherWaited(editor: CanvasEditor, run: ScriptRunGuard, runId: string): () => void {
  // Holds what was last reported, so that only changes are sent. Deleting the node reports true
  // once; undoing the deletion makes the run readable again and reports false.
  let isLeft = false
  return editor.store.subscribe(({ document }, before) => {
    // The guard also reads undefined when the project is closed. The isOpen check keeps that from
    // being reported as a node that was left.
    if (document.windows === before.document.windows || !editor.isOpen() || isLeft === (run.read() === undefined)) return
    isLeft = !isLeft
    void window.tovan?.capabilities.leaveScriptGenerationRun(runId, isLeft)
  })
}

/** All that the user says about a script before it is written. */
function signOrder(editor: CanvasEditor, node: ScriptNode): string {
  // Missing values join as empty text and keep their place: with a target of 60 seconds and
  // nothing else set, the signature is followed by ",,,60,,,". A new input that changes the script
  // belongs in this list, or an interrupted run would be taken up for a different order.
  const { prompt = '', shotPlanningMode, targetDurationSeconds, minimumShotCount, maximumShotCount, targetShotCount } = node.data
  const plan = [shotPlanningMode, targetDurationSeconds, minimumShotCount, maximumShotCount, targetShotCount]
  const sourceText = renderScriptSourceText(getScriptSourceRefs(node, editor.documentRef.current))
  return [createScriptAssetSourceSignature(sourceText, prompt), node.data.cloudScriptModelId, ...plan].join()
}

/**
 * A task id counts only in cloud mode, and an empty one becomes undefined, so that it can't pass
 * for a task to resume.
 */
const readCloudTaskId = ({ generationMode, taskId }: ScriptData) => (generationMode === 'cloud' && toText(taskId)) || undefined

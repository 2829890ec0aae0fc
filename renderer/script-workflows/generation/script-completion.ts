/*
 * Takes a model's answered script to a finished storyboard on the canvas. The answer is checked,
 * matched with the world and the former script, and saved ungrouped before the slower work begins.
 * Then the grouping plan is requested while missing entities are stored, and a second save brings
 * both results in, along with the nodes that depend on the script. Between the two saves the run
 * guard is read again before work goes on, and a run that is no longer there stops. Both saves
 * share one undo step id when they replace a script.
 */
import { createId } from '#schema/canvas/create-id'
import type { ScriptData } from '#schema/canvas/node-data'
import { followStoryboardEdit } from '#schema/canvas/removed-shots'
import type { ScriptGenerationResult } from '#schema/generation/results'
import type { ScriptGenerationRequest } from '#schema/generation/text-requests'
import type { GeneratedScript } from '#schema/production/generated-script'
import type { JsonRecord } from '#schema/record-reading'
import type { WorldBundle } from '#schema/records/world'
import { syncScriptShotAssetReferences } from '#schema/scripts/mentions/script-asset-mentions'
import { createRetainedScriptShotGroupingPlan, materializeScriptShotGrouping } from '#schema/scripts/grouping/shot-grouping'
import type { ScriptShotGroupingCapabilities } from '#schema/scripts/grouping/shot-grouping-capabilities'
import type { ScriptShotGroupingPlan } from '#schema/scripts/grouping/shot-grouping-plan'
import { createScriptAssetProvenance } from '#interface-rules/materialization/script-asset'
import { applyPreparedScriptAssetsToCanvas } from '#interface-rules/script-assets/apply-prepared-assets'
import { createScriptWorldAssetData } from '#schema/canvas/world-assets/canonical-snapshot'
import { patchScriptNode } from '#interface-rules/script-assets/canvas-sync'
import { createEntityRequest, linkPreparedAsset, listSpeakersFirst } from '#interface-rules/script-assets/prepare-identities'
import { reconcileGeneratedScriptWithWorld } from '#interface-rules/script-assets/world-reconciliation'
import type { ScriptChange } from '#interface-rules/script-generation/dependent-nodes'
import {
  describeTaskEnd,
  describeTaskStart,
  getScriptGenerationFailureState,
  NO_SCRIPT_RUN,
} from '#interface-rules/script-generation/run-state'
import { carryUnitPrompts, reconcileGeneratedScriptShotIdentities } from '#interface-rules/script-generation/shot-identities'
import { type ShotPlanIssue, validateGeneratedScriptShotPlan } from '#interface-rules/script-generation/shot-plan-check'
import { removeSupersededAssetNodes } from '#interface-rules/script-generation/superseded-nodes'
import type { ScriptWorldReuseScope } from '#interface-rules/script-generation/world-reuse'
import { isScriptSpreadsheetImport, patchScriptAssets } from '#interface-rules/script-state/index'
import { storeWorldAssets } from '../../asset-editor/materialization/store-world-asset'
import type { Translate } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { nextTask } from '../../foundation/next-task'
import { appToast } from '../../foundation/toasts'
import { keepReplacedWork } from '../../library/replaced-work/keep-replaced-work'
import type { CanvasEditor } from '../../workbench/editor/canvas-editor'
import { scriptDialogSlot } from '../../workbench/features/workbench-slots'
import { assetGroupTitles } from '../assets/prepare-assets'
import { applyShotGroupingPlan, describeGroupingFailure, type GroupingModel, requestShotGroupingPlan } from '../grouping/shot-grouping'
import { replaceScript, saveReplacedScript } from './replace-script'
import { renameAfterScript, resolveNaming } from './script-naming'
import { findScriptNode, saveWrittenScript, type ScriptRunGuard } from './script-requests'

/**
 * What a run carries from its order to its completion: the guard that reads and writes the node's
 * state, the world as it was known, and the request that the answer is checked against.
 */
export interface AnsweredScriptRun {
  windowId: string
  runId: string
  run: ScriptRunGuard
  assetSourceSignature: string
  /** The node's script was made from the same story, and may hand its assets on. */
  isSameStory: boolean
  scope: ScriptWorldReuseScope
  worldBundle: WorldBundle
  model: GroupingModel
  limits: ScriptShotGroupingCapabilities
  request: ScriptGenerationRequest
  result: ScriptGenerationResult
}

/** Makes working material of a model's answer: entities in the world, shots grouped into clips, and the nodes around the script. */
export async function completeScriptGenerationRun(editor: CanvasEditor, answered: AnsweredScriptRun): Promise<void> {
  const { windowId, run, result, model, limits } = answered
  const data = run.read()
  if (!data) return
  // Taken before the first save puts the new rows in its place. Later steps still need the old
  // script, to decide on the undo step and to carry its prompts over.
  const previousScript = data.script
  const { rows, issue } = await readRows(answered, previousScript)
  if (issue) {
    const error = describeShotPlanIssue(issue, editor.get().t)
    // Nothing of the answer has been saved at this point, so the former script stays on the node
    // and only the run's state changes.
    run.write(getScriptGenerationFailureState(data, { error }))
    appToast.error(error)
    return
  }

  const change = { scriptWindowId: windowId, previousScript, nextScript: rows }
  const groupingRun = { task: 'shotGrouping', windowId, runId: `${answered.runId}:shot-grouping` } as const
  // A run that is taken up again keeps the task of its grouping, and doesn't buy another.
  const isRepeated = data.shotGroupingRunId === groupingRun.runId
  // Then the script that it finds is its own.
  const undoStepId = previousScript && !isRepeated ? answered.runId : undefined
  // A repeated run passes an empty patch here, which leaves the grouping fields on the node as
  // they are.
  showUngroupedScript(editor, answered, change, isRepeated ? {} : describeTaskStart('shotGrouping', groupingRun.runId), undoStepId)
  await nextTask()
  if (!run.read()) return

  // Started but not awaited, so that it runs while the entities are stored. `allSettled` turns a
  // failure into a value; a bare promise that failed in that time would be an unhandled rejection.
  const grouping = Promise.allSettled([requestShotGroupingPlan(editor, groupingRun, rows, model, limits)])
  // This `worldBundle` replaces the one in `answered` from here on, as only this one has the
  // entities that were just made.
  const { script, worldBundle } = await createMissingEntities(answered, rows)
  const [plan] = await grouping
  if (!run.read()) return
  const { t } = editor.get()
  const { grouped, groupingEnd } = groupOrRetain(script, plan, limits, t)
  await nextTask()
  // The node is looked up afresh, since it may have been changed or deleted during the waits.
  const node = run.read() && findScriptNode(editor, windowId)
  if (!node) return

  // A script whose run was cut off before its end has named nothing yet.
  const isFirstOfNode = !previousScript || (!data.generatedAt && !isScriptSpreadsheetImport(previousScript))
  // Settled before the last save, which writes the node's title; the rest of the naming follows at
  // the end.
  const naming = resolveNaming(editor, { node, title: script.title, world: worldBundle.world, isFirstOfNode })
  const end: ScriptData = {
    ...NO_SCRIPT_RUN,
    status: 'succeeded',
    provider: result.provider,
    model: result.model,
    generatedAt: result.generatedAt,
  }
  // Prompts are carried over after the grouping, because they belong to the clips and not to the
  // single rows.
  const finished = { ...change, nextScript: carryUnitPrompts(grouped, previousScript) }
  // `groupingEnd` is spread last, so nothing in `end` overrides it. A failed grouping is recorded
  // there while the run itself still counts as succeeded.
  saveFinishedScript(editor, undoStepId, finished, { ...end, ...groupingEnd }, naming.scriptNodeTitle, worldBundle)
  saveWrittenScript(editor, answered.runId)
  await nextTask()
  if (editor.isOpen()) scriptDialogSlot.of(editor)?.(windowId)
  appToast.success(t('canvas.scriptDialog.generationComplete'))
  await renameAfterScript(editor, worldBundle.world.id, naming)
}

/** The next order doesn't get a script again that can't be used. */
async function readRows({ runId, request, result, isSameStory, worldBundle, scope }: AnsweredScriptRun, previous: ScriptData['script']) {
  // Starts as false so that a throw in any step below counts as unusable too, and the run is
  // settled in `finally` either way.
  let isUsable = false
  try {
    const [issue] = validateGeneratedScriptShotPlan(result.script, request)
    // Assets of the former script are offered for reuse only when the story is the same, whereas
    // the shots below are matched with the former script in any case.
    const inWorld = reconcileGeneratedScriptWithWorld(result.script, isSameStory ? previous : undefined, worldBundle, scope)
    const rows = reconcileGeneratedScriptShotIdentities(inWorld, previous, () => createId('script-shot'))
    isUsable = !issue
    // The rows are returned even with an issue, so the caller has to test `issue` before using
    // them.
    return { rows, issue }
  } finally {
    if (!isUsable) await window.tovan?.capabilities.settleScriptGenerationRun(runId)
  }
}

function describeShotPlanIssue(issue: ShotPlanIssue, t: Translate): string {
  // The issue also supplies the values for the placeholders, so its field names have to match
  // those in the texts.
  if ('shot' in issue) return interpolateMessage(t('canvas.prompt.errors.scriptTimedSegmentsNotSplit'), issue)
  // Each code that doesn't begin with `shot_count` gets the message about the duration.
  const name = issue.code.startsWith('shot_count') ? 'scriptShotCountMismatch' : 'scriptDurationMismatch'
  return interpolateMessage(t(`canvas.prompt.errors.${name}`), issue)
}

/** From here on the paid answer is safe, whatever becomes of the rest. */
function showUngroupedScript(
  editor: CanvasEditor,
  answered: AnsweredScriptRun,
  change: ScriptChange,
  groupingStart: JsonRecord,
  undoStepId: string | undefined,
) {
  const { scriptWindowId, previousScript, nextScript } = change
  const document = editor.documentRef.current
  const patch: ScriptData = {
    // An audit that is still under way belongs to the script that is replaced.
    ...describeTaskEnd('spreadsheetAssetAudit', undefined),
    ...groupingStart,
    script: nextScript,
    assetSourceSignature: answered.assetSourceSignature,
    assetPreparationStatus: 'processing',
    scriptOpenedAt: undefined,
  }
  // A first script has no shots that other nodes could depend on, so the canvas is taken as it is.
  const followed = previousScript
    ? followStoryboardEdit(document, scriptWindowId, previousScript, withFormerLengths(nextScript, previousScript))
    : document
  const windows = patchScriptNode(followed.windows, scriptWindowId, patch)
  // Has to come before the save, while the node found on the canvas still holds the old script.
  // Without an undo step id, nothing of another run is being replaced.
  if (undoStepId !== undefined) keepReplacedWork(editor.get(), findScriptNode(editor, scriptWindowId))
  saveReplacedScript(editor, scriptWindowId, { ...followed, windows }, undoStepId)
  saveWrittenScript(editor, answered.runId)
}

/** Until the rows are grouped, a shot is only the first row of its clip, and a finished clip would be cut down to that. */
function withFormerLengths(script: GeneratedScript, previous: GeneratedScript): GeneratedScript {
  // If shot s1 was a clip of 12 seconds and its new first row lasts 4, the dependent nodes are
  // shown 12. This copy serves that comparison only; the script that gets saved keeps its own 4.
  const former = new Map(previous.shots.map((shot) => [shot.id, shot]))
  const shots = script.shots.map((shot) => {
    // A shot that the former script didn't have falls back to its own lengths.
    const { durationSeconds, editorialDurationSeconds } = former.get(shot.id) ?? shot
    return { ...shot, durationSeconds, editorialDurationSeconds }
  })
  return { ...script, shots }
}

/** The store knows an entity that an earlier attempt has made. */
async function createMissingEntities({ windowId, run, worldBundle }: AnsweredScriptRun, rows: GeneratedScript) {
  const missing = listSpeakersFirst(rows).filter((asset) => !createScriptWorldAssetData(asset, worldBundle))
  // When the run is gone, nothing more is stored in the world; the caller's own check then ends
  // the run.
  if (missing.length === 0 || !run.read()) return { script: rows, worldBundle }
  const worldId = worldBundle.world.id
  const requests = missing.map((asset) =>
    createEntityRequest(asset, worldId, createScriptAssetProvenance('script_asset_preparation', windowId, asset)),
  )
  const { world, entityIds } = await storeWorldAssets(worldId, requests)
  // Ids are matched to assets by position, so `requests` must keep the order of `missing`, and
  // neither may be filtered in between.
  const entityIdOf = new Map(missing.map(({ id }, position) => [id, entityIds[position]]))
  const script = patchScriptAssets(rows, (asset) => {
    const entityId = entityIdOf.get(asset.id)
    return entityId ? linkPreparedAsset(asset, world, entityId) : asset
  })
  // Written at once, before the grouping is waited for, so that the node has the links even if the
  // run goes no further.
  run.write({ script })
  return { script, worldBundle: world }
}

/** Without a usable plan each row becomes a clip of its own. */
function groupOrRetain(
  script: GeneratedScript,
  plan: PromiseSettledResult<ScriptShotGroupingPlan>,
  limits: ScriptShotGroupingCapabilities,
  t: Translate,
) {
  const synced = (grouped: GeneratedScript) => syncScriptShotAssetReferences(grouped).script
  try {
    // Thrown again inside the `try`, so that a failed request and a plan that can't be applied
    // share the same fallback.
    if (plan.status === 'rejected') throw plan.reason
    return {
      grouped: synced(applyShotGroupingPlan(script, plan.value, limits).script),
      groupingEnd: describeTaskEnd('shotGrouping', 'succeeded'),
    }
  } catch (error) {
    console.warn('Automatic script shot grouping failed; retained one generation unit per editorial shot.', error)
    // If even the plan of single rows can't be carried out, the script goes on unchanged; the paid
    // answer isn't lost over its grouping.
    const retained = materializeScriptShotGrouping(script, createRetainedScriptShotGroupingPlan(script)) ?? script
    return { grouped: synced(retained), groupingEnd: describeTaskEnd('shotGrouping', 'failed', describeGroupingFailure(error, t)) }
  }
}

/** Built from the canvas as it is now. */
function saveFinishedScript(
  editor: CanvasEditor,
  undoStepId: string | undefined,
  change: ScriptChange,
  patch: JsonRecord,
  title: string,
  worldBundle: WorldBundle,
) {
  // The prepared script is also the default below, for when the canvas step returns no script of
  // its own.
  const { scriptWindowId, nextScript: preparedScript } = change
  const { document, script = preparedScript } = applyPreparedScriptAssetsToCanvas({
    document: replaceScript(editor, change, patch),
    ...{ scriptWindowId, preparedScript, worldBundle },
    formatGroupTitle: assetGroupTitles(editor.get().t),
  })
  // The title sits beside the node's `data`, which is where the patch goes, so it's set
  // separately.
  const windows = document.windows.map((window) => (window.id === scriptWindowId ? { ...window, title } : window))
  // Superseded nodes are judged by the script that the canvas step gave back, not by the one
  // passed in. With the id of the first save, undoing takes back the ungrouped and the finished
  // state together.
  saveReplacedScript(
    editor,
    scriptWindowId,
    removeSupersededAssetNodes({ ...document, windows }, { ...change, nextScript: script }),
    undoStepId,
  )
}

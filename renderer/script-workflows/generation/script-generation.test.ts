/*
 * Runs script generation, shot grouping, asset audit and naming against a test editor, with the
 * bridge on `window.tovan` replaced by stubs. `startModel` has to come before `open`, because
 * opening starts `followScriptRuns`, which takes up stored runs and needs the stub by then. A test
 * orders a script, waits with `model.call(n)` for the request at that position and settles it by
 * hand, so it decides what happens while an answer is outstanding. A full generation makes two
 * requests, the script and then its grouping, so the positions in a test follow that order.
 */
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { recordedCanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import { stoppedScriptGenerationPatch } from '#schema/canvas/generation-run/index'
import type { ScriptData } from '#schema/canvas/node-data'
import { createSampleWindow } from '#schema/canvas/sample-canvas'
import type { CloudScriptModel } from '#schema/generation/cloud-account'
import type { GenerationStage, ProgressListener } from '#schema/generation/progress'
import { estimateScriptRun } from '#schema/generation/run-estimates'
import type { ScriptGenerationRequest } from '#schema/generation/text-requests'
import { createRainNightScript } from '#schema/scripts/sample-scripts'
import { createRetainedScriptShotGroupingPlan } from '#schema/scripts/grouping/shot-grouping'
import { sampleWorld } from '#schema/canvas/world-assets/sample-world'
import { appToast } from '../../foundation/toasts'
import { queryClient } from '../../library/query-cache'
import { worldBinding } from '../../world-library/project-world/world-binding'
import { createTestEditor } from '../../workbench/editor/test-editor'
import { shotGrouping } from '../grouping/shot-grouping'
import { assetAudit } from '../spreadsheet-import'
import { scriptGeneration } from './script-generation'
import { renameAfterScript } from './script-naming'
import { followScriptRuns } from './script-recovery'
import { findScriptNode, liveScriptRuns } from './script-requests'

/**
 * Shared by the tests, which spread it into new objects instead of changing it. Several
 * expectations count on its three shots.
 */
const script = createRainNightScript()
/**
 * Carries both a script and a grouping plan, so the same object can answer either kind of request.
 */
const answer = {
  script,
  shotGroupingPlan: createRetainedScriptShotGroupingPlan(script),
  provider: 'test',
  model: 'test',
  generatedAt: 'now',
}

// Without this the next test would inherit the stubbed bridge, with its recorded calls and
// listeners.
afterEach(() => void vi.unstubAllGlobals())

/** A main process that knows of no earlier run, and answers when the test lets it. */
function startModel() {
  const listeners = new Set<ProgressListener>()
  // Requests in order of arrival. Nothing is taken out when it is settled or when the editor is
  // reopened, so positions go on counting through a whole test.
  const calls: { request: ScriptGenerationRequest; resolve: (value: unknown) => void; reject: (error: Error) => void }[] = []
  const capabilities = {
    // The promise stays open until a test calls the stored `resolve` or `reject`.
    generateScript: (request: ScriptGenerationRequest) => new Promise((resolve, reject) => calls.push({ request, resolve, reject })),
    hasScriptGenerationRun: async () => false,
    leaveScriptGenerationRun: vi.fn(async (_runId: string, _isLeft: boolean) => {}),
    settleScriptGenerationRun: vi.fn(async (_runId: string) => {}),
    // A test that wants a stored script to be taken up replaces this before it opens the editor.
    isScriptWritten: async () => false,
    onScriptGenerationProgress(listener: ProgressListener) {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
  }
  vi.stubGlobal('tovan', { capabilities })
  // Waits until the request at this position has been made. With a task id it also reports
  // progress under the run id of that request; the same position may be asked for again to send a
  // later event.
  async function call(position: number, taskId?: string, providerStatus = 'processing', stage: GenerationStage = 'polling') {
    const made = await vi.waitUntil(() => calls[position])
    const event = { runId: made.request.runId, taskId, stage, providerStatus, updatedAt: 'now' }
    // Without a task id the loop has nothing to go over, so the run goes on without its task being
    // known.
    for (const listener of taskId ? listeners : []) listener(event)
    return made
  }
  // The flags of the leave calls in order: true when a run was left, false when its node came
  // back.
  const left = () => capabilities.leaveScriptGenerationRun.mock.calls.map(([, isLeft]) => isLeft)
  return { calls, call, left, capabilities, settled: capabilities.settleScriptGenerationRun }
}

/**
 * The World is set and the canvas ready from the start, so an order isn't held up by the question
 * for a World unless a test clears it.
 */
function open(document: Partial<CanvasDocument>, generationModeDefault: 'cloud' | 'local_byok' = 'local_byok') {
  const editor = createTestEditor(document, {
    activeWorld: sampleWorld(),
    generationModeDefault,
    canvasLoad: { status: 'ready', error: undefined },
  })
  // Recovery starts with the editor, so a document that holds an unfinished run may lead to
  // requests before the test does anything more.
  onTestFinished(followScriptRuns(editor))
  function reopen() {
    // The old editor counts as closed from here on, and the new one starts from the document it
    // held at this moment.
    editor.isClosed = true
    // The mode isn't passed on, so a reopened editor has `local_byok` as its default even if the
    // first one was opened for the cloud.
    return open(editor.documentRef.current)
  }
  // Looks the node up anew at each call, which lets `expect.poll` take the function itself. It
  // throws while the node is deleted.
  return { editor, reopen, data: (): ScriptData => findScriptNode(editor, 's')!.data }
}

/**
 * Spread over shots to mark their final prompt as the user's own, which a grouping or a
 * regeneration has to respect.
 */
const written = { finalPrompt: 'Mine', finalPromptSource: 'user', finalPromptStatus: 'ready' } as const
const withNode = (data: ScriptData) => ({ windows: [createSampleWindow({ id: 's', type: 'script', data: { prompt: 'Rain', ...data } })] })

test('a cloud run that is cut off during its grouping goes on with both of its tasks, whatever the default mode is by then', async () => {
  const model = startModel()
  const before = open(withNode({}), 'cloud')
  scriptGeneration(before.editor).requestScriptGeneration('s')
  // The second press must not buy another script: the request at position 1 below has to be the
  // grouping.
  scriptGeneration(before.editor).requestScriptGeneration('s')
  ;(await model.call(0, 'script-task')).resolve(answer)
  await model.call(1, 'grouping-task')

  // The account's models are asked for once more after a restart.
  const videoModels = [{ name: 'Long', available: true, limits: { maxDurationSeconds: 30 } }]
  Object.assign(window.tovan!.capabilities, { getCloudGenerationAccount: async () => ({ videoModels }) })
  // The query cache outlives a test, so the account fetched here would otherwise be found by later
  // ones.
  onTestFinished(() => queryClient.clear())
  // The default mode is now local, so the cloud mode expected below can only come from what the
  // node stored.
  const { data, editor } = before.reopen()
  ;(await model.call(2)).resolve(answer)
  ;(await model.call(3)).resolve(answer)
  await expect.poll(data).toMatchObject({ status: 'succeeded', shotGroupingStatus: 'succeeded', taskId: undefined })
  // Skips the two requests of the closed editor. The ones made after reopening carry the same task
  // ids, script first, so both tasks are continued instead of ordered anew.
  expect(model.calls.slice(2).map(({ request }) => [request.generationMode, request.cloudTaskId])).toEqual([
    ['cloud', 'script-task'],
    ['cloud', 'grouping-task'],
  ])
  // The 30 is `maxDurationSeconds` of the one available video model, and it reaches both requests.
  expect(model.calls.slice(2).map(({ request }) => request.generationDurationCapSeconds)).toEqual([30, 30])
  // A run that is taken up again leaves no undo step in the reopened editor.
  expect(editor.get().historyState.canUndo).toBe(false)
})

test('without a provider that could write the script, this is said before the user chooses a World for it', async () => {
  const model = startModel()
  // A provider is chosen for text but isn't configured, which is the case that ends an order
  // early.
  const byok = { getRouting: async () => ({ text: 'gemini' }), getProvider: async () => ({ configured: false, capabilities: ['text'] }) }
  Object.assign(window.tovan!, { byok })
  const notice = vi.spyOn(appToast, 'error')
  const { editor, data } = open(withNode({}))
  // With no World the order would reach `requestWorldSelect`, so the spy shows which of the two
  // checks comes first.
  editor.set({ activeWorld: null })
  const askForWorld = vi.spyOn(worldBinding(editor), 'requestWorldSelect')
  scriptGeneration(editor).requestScriptGeneration('s')
  await expect.poll(() => notice.mock.calls).toEqual([[editor.get().t('canvas.prompt.errors.providerConfigMissing')]])
  // No question, no request, and a status that was never set: the order ended before the node was
  // touched.
  expect([askForWorld.mock.calls, model.calls, data().status]).toEqual([[], [], undefined])
})

test('the price that is shown covers every call of a generation', async () => {
  const model = startModel()
  const { editor, data } = open(withNode({}), 'cloud')
  scriptGeneration(editor).requestScriptGeneration('s')
  ;(await model.call(0)).resolve(answer)
  ;(await model.call(1)).resolve(answer)
  await expect.poll(data).toMatchObject({ status: 'succeeded' })
  const writer = { pricing: { creditsPerCall: 5 } } as CloudScriptModel
  // The script and its grouping are two calls, so at 5 credits each the estimate has to be 10.
  expect(estimateScriptRun(writer)?.credits).toBe(5 * model.calls.length)
})

test('an answer that came after the project was left is there when it is opened again', async () => {
  const model = startModel()
  const before = open(withNode({}))
  scriptGeneration(before.editor).requestScriptGeneration('s')
  const call = await model.call(0)
  before.editor.isClosed = true
  call.resolve(answer)
  // Gives the handlers of the answer a turn while the editor is still closed.
  await new Promise((resolve) => setTimeout(resolve))

  const { data } = before.reopen()
  // The next request is already the grouping, so the late script was kept and not ordered a second
  // time.
  const grouping = await model.call(1)
  expect(grouping.request.responseMode).toBe('script_shot_grouping')
  grouping.reject(new Error('HTTP 500'))
  await expect.poll(data).toMatchObject({ status: 'succeeded', shotGroupingStatus: 'failed' })
  // A failed grouping costs only the grouping: the three shots stay usable, each as a generation
  // unit of its own.
  expect(data().script?.shots.map(({ unitRole }) => unitRole)).toEqual(Array(3).fill('generation_unit'))
})

test('a script whose node was stopped, or deleted for good, is left to the next order, and its failure is no news', async () => {
  const model = startModel()
  // The toasts are shared by all tests here, so calls that an earlier one recorded are dropped
  // first.
  const notice = vi.spyOn(appToast, 'errorFrom').mockClear()
  const { editor, data } = open(withNode({}))
  const order = async (position: number) => {
    scriptGeneration(editor).requestScriptGeneration('s')
    return model.call(position)
  }
  const first = await order(0)
  // The commit is recorded in the history, so `undo` can bring back the node with its run. The run
  // is left on deletion and taken back on undo.
  editor.saveDocument({ ...editor.documentRef.current, windows: [] }, recordedCanvasHistoryCommit('node.delete'))
  editor.undo()
  expect(model.left()).toEqual([true, false])
  editor.updateWindowData('s', stoppedScriptGenerationPatch(data()))
  expect(model.left()).toEqual([true, false, true])
  // This answer comes after the stop, so it must not reach the node; `script` is still undefined
  // at the end.
  first.resolve(answer)
  const second = await order(1)
  editor.updateWindowData('s', stoppedScriptGenerationPatch(data()))
  second.reject(new Error('HTTP 500'))
  // Only when no run is live any more does the lack of a toast prove that the failure was kept
  // quiet.
  await expect.poll(() => liveScriptRuns(editor).size).toBe(0)
  expect([data().script, data().status, notice.mock.calls]).toEqual([undefined, 'idle', []])
  // The first run accounts for three entries, so the second adds exactly one, from its stop.
  expect(model.left().slice(3)).toEqual([true])
})

test('a script is kept for the next order until it is on the disk', async () => {
  const model = startModel()
  const { editor, data } = open(withNode({}))
  // Each save fails until the mock is changed below, so the script can reach the node but not the
  // disk.
  const save = vi.spyOn(editor, 'flushPersistence').mockRejectedValue(new Error('The disk is full.'))
  scriptGeneration(editor).requestScriptGeneration('s')
  const { request, resolve } = await model.call(0)
  resolve(answer)
  const grouping = await model.call(1)
  // The grouping has been requested, so the script was already accepted. Settling must still wait
  // for a save that succeeds.
  expect(model.settled).not.toHaveBeenCalled()
  save.mockResolvedValue()
  grouping.resolve(answer)
  await expect.poll(data).toMatchObject({ status: 'succeeded' })
  await expect.poll(() => model.settled.mock.calls).toEqual([[request.runId]])
})

// One answer has three shots where the node asks for a fixed eight, the other has no script at
// all.
test.each([answer, { ...answer, script: undefined }])('a script that is of no use is no answer to the next order', async (useless) => {
  const model = startModel()
  const { editor, data } = open(withNode({ shotPlanningMode: 'fixed', targetShotCount: 8 }))
  scriptGeneration(editor).requestScriptGeneration('s')
  const { request, resolve } = await model.call(0)
  resolve(useless)
  await expect.poll(data).toMatchObject({ status: 'failed' })
  // The run is settled although it failed. Otherwise the next order could be given the same
  // useless answer again.
  expect(model.settled.mock.calls).toEqual([[request.runId]])
})

test('a script that was written before the program ended is taken up, and no other one bought', async () => {
  const model = startModel()
  // Has to be set before `open`, since recovery asks as soon as the editor is there.
  model.capabilities.isScriptWritten = async () => true
  const { data } = open(withNode({ status: 'processing', generationRunId: 'run', generationMode: 'local_byok' }))
  const { request, resolve } = await model.call(0)
  // The stored run id is used again and the request is marked as written, which tells it apart
  // from a new purchase.
  expect(request).toMatchObject({ runId: 'run', isWritten: true })
  resolve(answer)
  ;(await model.call(1)).resolve(answer)
  await expect.poll(data).toMatchObject({ status: 'succeeded' })
})

/**
 * Each row holds a name, the stored node data and what the node has to end with. The regeneration
 * ends as `succeeded` because its earlier script is still there, and only the error code tells of
 * the loss.
 */
const lost: [string, ScriptData, ScriptData][] = [
  ['a generation', { status: 'processing', generationRunId: 'run' }, { status: 'failed' }],
  [
    'a regeneration',
    { script, status: 'processing', generationRunId: 'run' },
    { script, status: 'succeeded', generationErrorCode: 'SCRIPT_ANSWER_LOST' },
  ],
  ['a grouping', { script, shotGroupingStatus: 'processing', shotGroupingRunId: 'run' }, { shotGroupingStatus: 'failed' }],
  [
    'an audit',
    { script, spreadsheetAssetAuditStatus: 'processing', spreadsheetAssetAuditRunId: 'run' },
    { spreadsheetAssetAuditStatus: 'failed' },
  ],
]
test.each(lost)('%s whose answer is lost ends, and is not bought again', async (_, stored, expected) => {
  const model = startModel()
  await expect.poll(open(withNode(stored)).data).toMatchObject(expected)
  // Ending a lost run must not send a request, since that would pay for it again.
  expect(model.calls).toEqual([])
})

test('a cloud run is saved as soon as its task is known, and one that was cut off before that says so beside an earlier script', async () => {
  const model = startModel()
  const { editor } = open(withNode({}), 'cloud')
  scriptGeneration(editor).requestScriptGeneration('s')
  await model.call(0)
  // Watched only from here, so saves made by the order itself don't count.
  const save = vi.spyOn(editor, 'flushPersistence')
  // The same request as before, now with a task id. This event is what has to cause the save.
  await model.call(0, 'task', 'queued', 'submitted')
  expect(save).toHaveBeenCalled()

  const warn = vi.spyOn(appToast, 'warning')
  // The stored run has no task id, so there is no cloud task to go on with. The earlier script
  // keeps the node at `succeeded`, and the warning and `interruptedCloudRun` carry the news.
  const { data } = open(withNode({ script, status: 'processing', generationRunId: 'run', generationMode: 'cloud' }), 'cloud')
  await expect.poll(() => warn.mock.calls.length).toBe(1)
  expect(data()).toMatchObject({ status: 'succeeded', interruptedCloudRun: { runId: 'run' } })
})

test.each([
  { change: {}, isSameRun: true },
  { change: { prompt: 'Another story' }, isSameRun: false },
])('a cloud run cut off before its task was known is ordered again under its id: $isSameRun', async ({ change, isSameRun }) => {
  const model = startModel()
  const { editor, data } = open(withNode({ status: 'processing', generationRunId: 'run', generationMode: 'cloud' }), 'cloud')
  // With no earlier script to fall back on, the run that was cut off ends as failed.
  await expect.poll(() => data().status).toBe('failed')
  // An empty change leaves the order as it was, so it keeps the id `run`. Another prompt makes it
  // a different order, which must not pass for the old one.
  editor.updateWindowData('s', change)
  scriptGeneration(editor).requestScriptGeneration('s')
  expect((await model.call(0)).request.runId === 'run').toBe(isSameRun)
  expect(data().interruptedCloudRun).toBeUndefined()
})

// The second and fourth rows share an error code and differ in the last reported status: after
// `failed` the task is known to be over, so a new id is right. Where the outcome is unknown, the
// old id avoids a second payment.
test.each([
  { message: '[CLOUD_REQUEST_TIMEOUT] The status could not be confirmed.', isSameRun: true },
  { message: '[GENERATION_TASK_TIMEOUT] The studio stopped waiting.', isSameRun: true },
  { message: '[UNAUTHORIZED] The session has ended.', isSameRun: true },
  { message: '[GENERATION_TASK_TIMEOUT] The cloud gave up.', status: 'failed', isSameRun: false },
  { message: '[GENERATION_FAILED] The model refused.', isSameRun: false },
])('a cloud script is ordered again under its id only when it may have been paid for: $message', async ({ message, status, isSameRun }) => {
  const model = startModel()
  const { editor, data } = open(withNode({}), 'cloud')
  scriptGeneration(editor).requestScriptGeneration('s')
  // Rows without a status pass undefined here, so the default `processing` is reported.
  const lost = await model.call(0, 'task', status)
  lost.reject(new Error(message))
  await expect.poll(() => data().status).toBe('failed')
  await new Promise((resolve) => setTimeout(resolve, 2))
  scriptGeneration(editor).requestScriptGeneration('s')
  expect((await model.call(1)).request.runId === lost.request.runId).toBe(isSameRun)
})

test('a grouping keeps what the user wrote while it ran, and is undone on the screen of its storyboard', async () => {
  const model = startModel()
  const { editor, data } = open(withNode({ script }))
  // Kept without `await`, so the script can be edited while the request is open.
  const grouping = shotGrouping(editor).groupShots('s')
  const call = await model.call(0)
  const edited = { ...script, title: 'Edited', shots: script.shots.map((shot) => ({ ...shot, ...written })) }
  editor.updateScriptNodeScript('s', edited)
  call.resolve(answer)
  expect(await grouping).toBeUndefined()
  // The title and prompts come from the edit and `unitRole` from the grouping, so the plan is laid
  // over the current script and not over the one that was sent.
  expect(data().script).toMatchObject({ title: 'Edited', shots: Array(3).fill({ finalPrompt: 'Mine', unitRole: 'generation_unit' }) })
  editor.undoOnScreen('s')
  // Undo takes back only the grouping; the edit made during it stays.
  expect(data().script).toEqual(edited)
})

test('no grouping is paid for that could not be carried out', async () => {
  const model = startModel()
  // Shots of 20 seconds don't fit into one clip under the limits that apply here, so the check has
  // to fail before a request is made.
  const shots = script.shots.map((shot) => ({ ...shot, durationSeconds: 20, editorialDurationSeconds: 20 }))
  const { editor, data } = open(withNode({ script: { ...script, shots } }))
  expect(await shotGrouping(editor).groupShots('s')).toMatchObject({ error: expect.stringContaining('longer than one clip') })
  expect(data().shotGroupingStatus).toBe('failed')
  expect(model.calls).toEqual([])
})

test('a storyboard that is written again is one undo step, with the prompts that the user wrote, whatever happens in between', async () => {
  const model = startModel()
  const corrected = { ...script, shots: script.shots.map((shot) => ({ ...shot, ...written })) }
  const { editor, data } = open(withNode({ script: corrected }))
  scriptGeneration(editor).requestScriptGeneration('s')
  // The node already has a script, so the request above only asks for confirmation; the run starts
  // here.
  scriptGeneration(editor).confirmScriptRegeneration()
  const shots = script.shots.map((shot) => ({ ...shot, visualDescription: `Anew: ${shot.visualDescription}` }))
  ;(await model.call(0)).resolve({ ...answer, script: { ...script, shots } })
  const grouping = await model.call(1)
  // An edit that isn't part of the regeneration, made between its two answers. It has to survive
  // the undo below.
  editor.updateWindowData('s', { prompt: 'Changed meanwhile' })
  grouping.resolve(answer)
  await expect.poll(data).toMatchObject({ status: 'succeeded', shotGroupingStatus: 'succeeded' })
  const composed = data().script!.shots.map((shot) => ({ ...shot, finalPrompt: 'Composed', finalPromptSource: 'optimized' as const }))
  // Prompts composed afterwards are written without a step of their own, so they have to belong to
  // the step of the regeneration.
  editor.updateScriptNodeScriptWithoutHistory('s', { ...data().script!, shots: composed })

  // One undo goes back behind the script, the grouping and the composed prompts together.
  editor.undo()
  expect(data()).toMatchObject({ status: 'succeeded', generationRunId: undefined, prompt: 'Changed meanwhile' })
  expect(data().script?.shots).toMatchObject(corrected.shots)
  editor.redo()
  // Redo brings back the composed prompts too, not just the script as it was answered.
  expect(data().script?.shots).toEqual(composed)
})

test('a late audit leaves a script alone that has been generated since', async () => {
  const model = startModel()
  const { editor, data } = open(withNode({ script }))
  // The audit makes the request at position 0, which stays open while the regeneration uses
  // positions 1 and 2.
  const audit = assetAudit(editor).start('s')
  scriptGeneration(editor).requestScriptGeneration('s')
  scriptGeneration(editor).confirmScriptRegeneration()
  ;(await model.call(1)).resolve(answer)
  ;(await model.call(2)).resolve(answer)
  await expect.poll(() => data().status).toBe('succeeded')
  const generated = data()
  ;(await model.call(0)).resolve(answer)
  await audit
  // Compares identity, not content: the late audit may not even write equal data to the node.
  expect(data()).toBe(generated)
})

test('a project and its World that take the name of their script get a number when others have that name', async () => {
  // The id differs from those being renamed, so the name counts as taken by another project or
  // World.
  const named = (name: string) => [{ id: 'earlier', name }]
  const renameWorld = vi.fn(async (id: string, { name }: { name: string }) => ({ ...sampleWorld().world, id, name }))
  const localStore = {
    listProjects: async () => named('Rain'),
    getActiveProjectId: async () => null,
    getStarterProjectId: async () => null,
    listWorlds: async () => named('World of Rain'),
    updateWorld: renameWorld,
  }
  vi.stubGlobal('tovan', { localStore })
  const renameProject = vi.fn(async () => {})
  const editor = Object.assign(createTestEditor(), { onProjectRename: renameProject })
  // Both names are taken by the stored entries, so `Rain` has to become `Rain-1` and `World of
  // Rain` has to become `World of Rain-1`.
  await renameAfterScript(editor, 'world', { scriptNodeTitle: 'Rain', projectName: 'Rain', worldName: 'World of Rain' })
  expect(renameProject).toHaveBeenCalledWith('Rain-1')
  expect(renameWorld).toHaveBeenCalledWith('world', { name: 'World of Rain-1' })
})

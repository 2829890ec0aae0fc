/*
 * Checks what a node's button offers and what pressing it writes, on a test editor that holds a
 * single node. `open` builds that editor, and `press` follows a real click: `resolveRunAction`
 * judges the node for a given balance, then `runMediaAction` queues a patch or refuses. The later
 * tests leave the button aside and drive `promptEdits`, to pin down when typed text reaches the
 * stored node and what becomes of text that was stored from elsewhere in the meantime.
 */
import { expect, test } from 'vitest'
import { createNewRunPatch } from '#schema/canvas/generation-state/index'
import { createSampleWindow } from '#schema/canvas/sample-canvas'
import { type JsonRecord, toRecord } from '#schema/record-reading'
import { createTestEditor } from '../../workbench/editor/test-editor'
import { prepareRendererForDesktopUpdate } from '../../canvas-document'
import { promptEdits } from '../prompt/prompt-edits'
import { queueRun, runMediaAction } from './queue-run'
import { NOT_READY, resolveRunAction, type RunOffer } from './run-action'

/** A blank prompt, for a video that would cost 100. */
const OFFER: RunOffer = { isRunning: false, obstacle: NOT_READY, estimate: { credits: 100, originalCredits: undefined } }
/**
 * A failed cloud run that still has its task id, so the button offers to resume it instead of
 * paying for a new one.
 */
const INTERRUPTED = {
  status: 'failed',
  generationMode: 'cloud',
  generationTaskId: 'task',
  generationRunId: 'run',
  generationRetryable: true,
}
/**
 * The small video exists and only its enhancement failed, at a price of 5 in place of the offer's
 * 100.
 */
const UNENHANCED = { videoBlobHash: 'small', superResolution: { phase: 'failed', targetResolution: '1080p', enhancementCredits: 5 } }

function open(data: JsonRecord) {
  const node = createSampleWindow({ id: 'shot', type: 'video-generation', data })
  const editor = createTestEditor({ windows: [node] })
  const stored = () => editor.documentRef.current.windows[0]!.data
  function press(balance: number, isSignedIn = true) {
    // Fails the test if the action turns out to be `generate`, so a press that passes has started
    // no new run.
    const generate = () => expect.unreachable('A new run was started.')
    // Judges the node as it was created, while `queueRun` looks up the stored one. The two agree
    // as long as nothing is updated before the press.
    runMediaAction(editor, 'shot', resolveRunAction(node, OFFER, balance), { requireCloud: () => isSignedIn, generate })
    return stored()
  }
  return { editor, stored, press }
}

test('a paid task is resumed as the same run, without a prompt and without credits', () => {
  // Neither the balance of 0 nor the obstacle in `OFFER` disables the button, because a resume
  // action carries no estimate and no obstacle.
  expect(open(INTERRUPTED).press(0)).toMatchObject({
    ...{ status: 'queued', generationProviderStatus: 'recovering' },
    ...{ generationRunId: 'run', generationTaskId: 'task' },
  })
})

test("what the user's own provider has made is fetched without an account, and what it refused is not asked for again", () => {
  const unfetched = {
    ...INTERRUPTED,
    generationMode: 'local_byok',
    generationProvider: 'kie',
    generationErrorCode: 'KIE_ASSET_STORE_FAILED',
  }
  // Queued although signed out: a task that is not a cloud task is resumed without asking
  // `requireCloud`.
  expect(open(unfetched).press(0, false)).toMatchObject({
    ...{ status: 'queued', generationProviderStatus: 'recovering' },
    ...{ generationMode: 'local_byok', generationTaskId: 'task' },
  })
  const kindOf = (data: JsonRecord) => resolveRunAction({ type: 'video-generation', data: { ...unfetched, ...data } }, OFFER, 0).kind
  // With either change the result no longer counts as fetchable, so the choice falls through to a
  // new run.
  expect(kindOf({ generationProviderStatus: 'fail' })).toBe('generate')
  expect(kindOf({ generationProvider: 'openai' })).toBe('generate')
})

test('a failed enhancement costs only itself', () => {
  // 5 > 4 disables the button, and the node goes on having no status.
  expect(open(UNENHANCED).press(4).status).toBeUndefined()
  // 5 > 5 is false, so a balance that matches the price exactly is enough.
  const queued = open(UNENHANCED).press(5)
  expect(queued).toMatchObject({ generationStage: 'enhancing', generationExpectedCredits: 5, generationDurationSeconds: 5 })
  expect(queued.generationSource).toMatchObject({ upscaleRunId: queued.generationRunId, sourceBlobHash: 'small' })
})

test.each([INTERRUPTED, UNENHANCED])('nothing is queued for the cloud while signed out', (data) => {
  // The balance of 100 rules out the price as the reason, which leaves `requireCloud`. One node
  // stays `failed` and the other has no status, hence the negative check.
  expect(open(data).press(100, false).status).not.toBe('queued')
})

test.each([
  { name: 'while the first one is being written', data: { status: 'processing' }, label: 'canvas.prompt.generate' },
  {
    name: 'while another one is',
    data: { status: 'processing', generatedAt: 'before' },
    label: 'canvas.scriptDialog.footer.regenerateScript',
  },
  { name: 'of an imported one', data: {}, label: 'canvas.scriptDialog.footer.regenerateScript' },
])('a storyboard is written again once there is one: $name', ({ data, label }) => {
  expect(resolveRunAction({ type: 'script', data: { script: {}, ...data } }, OFFER, 0).label).toBe(label)
})

test('a run has the last letters that were typed, and a second click replaces nothing', () => {
  const { editor, stored } = open({ prompt: 'Rain' })
  promptEdits(editor).type('shot', { text: 'Rain at night', references: [] })
  // The first call flushes the typed text and sets the node running. The second finds it running
  // and returns, so its run id is never written.
  for (const runId of ['first', 'second']) queueRun(editor, 'shot', () => createNewRunPatch(runId, ''))
  expect(stored()).toMatchObject({ prompt: 'Rain at night', generationRunId: 'first' })
})

test('a studio that closes keeps the last letters that were typed', async () => {
  const { editor, stored } = open({ prompt: 'Rain' })
  promptEdits(editor).type('shot', { text: 'Rain at night', references: [] })
  // Nothing here flushes the edits, so closing has to do it.
  await prepareRendererForDesktopUpdate()
  expect(stored()).toMatchObject({ prompt: 'Rain at night' })
})

test('what another device has stored is kept where the user types over it unread, until the field is left', () => {
  const { editor, stored } = open({ prompt: 'Rain' })
  const edits = promptEdits(editor)
  // Types, flushes, and returns the prompt kept under `agentWork.replaced`, or undefined if none
  // is kept.
  const type = (text: string, unseen?: string) => {
    edits.type('shot', { text, references: [] }, unseen)
    edits.flush()
    return toRecord(toRecord(toRecord(stored().agentWork).replaced).data).prompt
  }
  // The text typed over is the one the user had in view, so nothing is kept.
  expect(type('Rain!')).toBeUndefined()
  edits.type('shot', { text: 'Rain!!', references: [] })
  editor.updateWindowData('shot', { prompt: 'Gulls' })
  edits.flush()
  // The flush above has already put 'Rain!!' over 'Gulls'. Further typing must leave 'Gulls' as
  // the kept text and not replace it with the user's own earlier letters.
  expect([type('Rain!!!'), stored().prompt]).toEqual(['Gulls', 'Rain!!!'])
  edits.leave('shot', { text: 'Rain!!!', references: [] })

  // The field has been left, so 'Fog' is the new starting point and typing over it keeps nothing.
  editor.updateWindowData('shot', { prompt: 'Fog', agentWork: undefined })
  expect(type('Fog, slowly')).toBeUndefined()
  editor.updateWindowData('shot', { prompt: 'Waves' })
  // The third argument names stored text that the user has not seen, and that text is what is
  // kept.
  expect(type('Fog', 'Waves')).toBe('Waves')
})

test('a prompt and the connections of what it mentions are one step to undo', () => {
  const { editor } = open({ prompt: 'Rain' })
  const references = [{ id: 'rain', label: 'Rain', source: 'world_asset', kind: 'prop' }] as const
  for (const text of ['@Rain', '@Rain falls']) promptEdits(editor).updatePrompt('shot', { text, references: [...references] })
  expect(editor.commits.map(({ kind }) => kind)).toContain('connection.sync-prompt')
  // The prompt commits and the connection commits of both calls share one merge key, which makes
  // them a single step.
  expect(new Set(editor.commits.map(({ mergeKey }) => mergeKey)).size).toBe(1)
})

test('leaving a prompt as it is changes nothing, but another mention of the same name counts', () => {
  const { editor, stored } = open({ prompt: '@Rain falls' })
  const before = stored()
  const text = '@Rain falls'
  const references = [{ id: 'rain', label: 'Rain', source: 'world_asset', kind: 'prop' }] as const
  promptEdits(editor).updatePrompt('shot', { text, references: [...references] })
  // The same text alone is no change, even though the node has no stored references yet.
  expect([stored(), editor.commits]).toEqual([before, []])
  promptEdits(editor).type('shot', { text, references: [...references] })
  // No flush comes in between, so `type` itself has to store a changed reference.
  expect(stored().promptMentionReferences).toEqual(references)
})

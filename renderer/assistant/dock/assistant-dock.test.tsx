/*
 * Runs the dock in a real browser against a stubbed runtime and checks what a user meets: sending,
 * drafts, errors, access, budgets, pasted files, keyboard focus and the canvas following the work.
 * openDock sets the shared stage: it puts the fake runtime on a global, mounts trigger and dock
 * around a test editor and opens the panel. The tests then change what the mocks answer, let the
 * page react, and judge by what it shows or by the recorded calls.
 */
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { createSampleWindow } from '#schema/canvas/sample-canvas'
import { DEFAULT_ASSISTANT_BUDGET } from '#schema/records/assistant-budget'
import type { AssistantConversation } from '#schema/records/assistant-conversation'
import type { AssistantEngineInfo } from '#schema/records/assistant-engines'
import type { AssistantMention } from '#schema/records/assistant-inputs'
import { TooltipProvider } from '../../foundation/overlays'
import { I18nProvider } from '../../foundation/texts/i18n'
import { AuthContext, type AuthContextValue } from '../../library/account/account-context'
import { creditRechargeRequestedEvent } from '../../library/account/credit-recharge-request'
import { queryClient } from '../../library/query-cache'
import { QueryCacheProvider } from '../../library/query-cache-provider'
import { isCanvasEditableEvent } from '../../workbench/clipboard/is-canvas-editable-event'
import { EditorContext } from '../../workbench/editor/editor-context'
import { createTestEditor } from '../../workbench/editor/test-editor'
import { productionFocus, productionFocusActions } from '../../workbench/production-focus/production-focus'
import type { AgentRuntime } from '../agent-runtime'
import { assistantFeature } from '../feature'
// Loaded before the clock of the first test runs.
import '../panel/assistant-panel'
import { conversation } from '../test-conversation'
import { AssistantDock } from './assistant-dock'
import { dockOf } from './dock-state'
import { AssistantDockTrigger } from './dock-trigger'

/**
 * The one cloud model on offer. Its pricing_version travels with a request, which shows what price
 * was known when it was sent.
 */
const MODEL = {
  model_id: 'sky',
  model_name: 'Sky',
  available: true,
  pricing_version: 'old',
  input_credits_per_million: 1,
  output_credits_per_million: 2,
}
/**
 * The single engine offers a cloud model and a text model of the user's own, so a test can change
 * the source without changing the engine.
 */
const engines = (model = MODEL): AssistantEngineInfo[] => [
  {
    id: 'builtin',
    transport: 'builtin',
    availability: 'available',
    textModel: 'own',
    defaultSource: 'local_byok',
    cloud: { models: [model] },
  },
]
/**
 * The revision tells which state of the node a mention refers to.
 */
const FERRY: AssistantMention = { id: 'canvas:ferry', source: 'canvas', kind: 'image', label: 'Ferry', revision: 'first' }
/**
 * Only the status is filled in. The cast hides that, so a component that reads another field gets
 * undefined.
 */
const ANONYMOUS = { state: { status: 'anonymous' } } as AuthContextValue

/**
 * Without exact, a name would also match as part of a longer one.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })
const composer = page.getByRole('textbox', { name: 'Message to the assistant' })

afterEach(() => {
  vi.unstubAllGlobals()
  // The cache is shared by the whole module, so answers left in it would reach the next test.
  queryClient.clear()
})

/**
 * The random id keeps the drafts of the tests apart. A test passes its own id only to come back to
 * the same project.
 */
async function openDock(state: AssistantConversation | null, projectId: string = crypto.randomUUID()) {
  const runtime = {
    access: vi.fn<AgentRuntime['access']>(async () => ({ allowed: true, reason: 'open' })),
    state: vi.fn<AgentRuntime['state']>(async () => state),
    discover: vi.fn(async () => engines()),
    // A plain function rather than a mock, as no test changes or inspects its answer.
    skills: async () => ({ modules: [], styles: [] }),
    mentions: vi.fn(async () => [FERRY]),
    send: vi.fn<AgentRuntime['send']>(async () => conversation({ status: 'running' })),
    configurations: async () => [],
    probe: vi.fn<AgentRuntime['probe']>(async () => ({ ok: false, error: 'AGENT_NOT_INSTALLED' })),
    saveConfiguration: vi.fn<AgentRuntime['saveConfiguration']>(async () => {}),
    importFiles: vi.fn<AgentRuntime['importFiles']>(),
  }
  // Has to be in place before the render, because the mounted components reach the runtime through
  // this global.
  vi.stubGlobal('tovan', {
    agentRuntime: runtime,
    localStore: { onDidChange: () => () => {} },
    files: { getPathForFile: async () => '' },
    settings: { getGeneration: async () => ({ cloudGenerationAllowed: true }) },
  })
  const editor = createTestEditor({}, {}, [assistantFeature])
  // Drafts belong to a project, so the id has to be set before the dock is mounted.
  editor.set({ project: { ...editor.get().project, id: projectId } })
  await page.viewport(1280, 860)
  const { unmount } = await render(
    <I18nProvider>
      <QueryCacheProvider>
        <AuthContext value={ANONYMOUS}>
          <TooltipProvider>
            <EditorContext value={editor}>
              <AssistantDockTrigger />
              <AssistantDock />
            </EditorContext>
          </TooltipProvider>
        </AuthContext>
      </QueryCacheProvider>
    </I18nProvider>,
  )
  await button('Assistant').click()
  // The click only starts the opening. Once the model box is there, the tests can use the controls
  // of the panel.
  await page.getByRole('combobox', { name: 'Model' }).findElement()
  return { runtime, editor, leave: unmount }
}

/**
 * Matches by the first part of the query key, and resolves when the reads have settled.
 */
const reread = (name: string) => queryClient.refetchQueries({ queryKey: [name] })

test('a request goes with the settings of its conversation, and with a mention as it was when it was made', async () => {
  const skills = { modules: ['cinematography' as const], intensity: 'balanced' as const }
  const { runtime } = await openDock(conversation({ source: 'cloud', cloudModelId: 'sky', skills }))
  await composer.click()
  await userEvent.keyboard('@Fer')
  await page.getByRole('option', { name: /Ferry/ }).findElement()
  await userEvent.keyboard('{Enter}')
  // The node changes after it was mentioned. The request must still carry the revision 'first',
  // even though the options have been read again.
  runtime.mentions.mockResolvedValue([{ ...FERRY, revision: 'second' }])
  await reread('assistant-mentions')
  await userEvent.keyboard('at night')
  // Closing and opening again shows that text and mention outlast the panel, and that closing
  // sends nothing.
  await button('Close').click()
  await button('Assistant').click()
  expect(runtime.send).not.toHaveBeenCalled()
  await expect.element(composer).toHaveFocus()
  // Two presses in quick succession must make one request, which the exact count below checks.
  await userEvent.keyboard('{Enter}{Enter}')
  await expect.element(composer).toHaveTextContent(/^$/)
  expect(runtime.send).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({
      ...{ editable: true, source: 'cloud', cloudModelId: 'sky', pricingVersion: 'old', skills, prompt: '@Ferry at night' },
      mentions: [{ id: FERRY.id, revision: 'first' }],
    }),
  )
})

test('a refused send keeps the draft, and offers no retry of the request before it', async () => {
  const { runtime } = await openDock(conversation())
  // Takes over the reject function of the pending send. A promise runs its executor at once, so
  // the real function is in place before the click.
  let refuse = (_reason: Error) => {}
  runtime.send.mockReturnValue(new Promise((_, reject) => (refuse = reject)))
  await composer.fill('Nine pages')
  await button('Send').click()
  await button('Close').click()
  // Electron wraps an error from the main process in this way, so the code has to be found inside
  // a longer message. The refusal arrives while the panel is closed and must still be shown
  // afterwards.
  refuse(new Error("Error invoking remote method 'agentRuntime.send': Error: AGENT_INPUT_RANGE"))
  await button('Assistant').click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('up to 8 pages')
  // Clears the error but sends nothing: the count at the end is still one.
  await button('Check again').click()
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument()
  await expect.element(composer).toHaveTextContent('Nine pages')
  await expect.element(composer).toHaveFocus()
  expect(runtime.send).toHaveBeenCalledOnce()
})

test('the draft waits for whoever comes back to its project, and never goes to another', async () => {
  const first = await openDock(null, 'harbour')
  await composer.fill('The last ferry')
  await first.leave()
  // Everything is mounted anew, with a new editor, so the draft can't have been kept by either.
  const again = await openDock(null, 'harbour')
  await expect.element(composer).toHaveTextContent('The last ferry')
  await again.leave()
  const other = await openDock(null, 'lighthouse')
  await expect.element(composer).toHaveTextContent(/^$/)
  await other.leave()
  // The visit to the other project must not have overwritten the draft of this one.
  await openDock(null, 'harbour')
  await expect.element(composer).toHaveTextContent('The last ferry')
})

test('a changed price is read before the turn is tried again, and a spent budget is never retried', async () => {
  const { runtime } = await openDock(
    conversation({ status: 'failed', error: 'AGENT_CLOUD_PRICE_CHANGED', source: 'cloud', cloudModelId: 'sky' }),
  )
  // From now on the engines come with the new price, which the check has to fetch before the
  // retry.
  runtime.discover.mockResolvedValue(engines({ ...MODEL, pricing_version: 'new' }))
  await button('Check again').click()
  runtime.send.mockResolvedValue(conversation({ status: 'failed', error: 'AGENT_BUDGET_EXHAUSTED' }))
  // Later reads of the state never settle, so the alert below must come from the answer to the
  // send itself.
  runtime.state.mockImplementation(() => new Promise(() => {}))
  await button('Try again').click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('used up')
  // The retry repeats the failed message by its id and with its text, but with the price read
  // since.
  expect(runtime.send).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ prompt: 'Draw the ferry', retryMessageId: 'asked', pricingVersion: 'new' }),
  )
  expect(button('Try again').query()).toBeNull()
})

test('a passing access failure leaves the dock, and a refusal takes it away', async () => {
  const { runtime } = await openDock(null)
  // Of the two refusals only 'denied' is final. An 'unavailable' answer brings an alert, and the
  // dock stays with its button to check again.
  runtime.access.mockResolvedValue({ allowed: false, reason: 'unavailable', failure: 'timeout' })
  await reread('assistant-access')
  await expect.element(page.getByRole('alert')).toHaveTextContent('can’t be confirmed')
  runtime.access.mockResolvedValue({ allowed: false, reason: 'denied' })
  await button('Check again').click()
  await expect.element(button('Assistant')).not.toBeInTheDocument()
  expect(composer.query()).toBeNull()
})

test('the closed dock says that a tool waits for the permission, not that it is at work', async () => {
  const permission = { id: 'may', title: 'submit_video_generation', details: '{}' }
  // The conversation reports the tool both as its activity and as the permission it asks for. The
  // permission has to win.
  await openDock(conversation({ status: 'running', phase: 'tool', activity: permission.title, permission }))
  await button('Close').click()
  // The last dot of the pattern asks for some text after the separator without fixing its wording.
  await expect.element(button('Assistant').getByRole('status')).toHaveTextContent(/^Waiting for your permission · ./)
})

test('pasted files are attached with their first pages, and one that fails is named', async () => {
  const { runtime } = await openDock(null)
  const attachment = {
    id: 'pdf',
    name: 'a.pdf',
    kind: 'document' as const,
    mimeType: '',
    blobHash: '',
    sizeBytes: 1025,
    warnings: [],
    pageCount: 10,
  }
  // The answer has one entry for each file, with an attachment or an error code, so a file that
  // fails doesn't take the other one with it.
  runtime.importFiles.mockResolvedValue([
    { name: 'a.pdf', attachment },
    { name: 'b.exe', error: 'AGENT_INPUT_FORMAT' },
  ])
  // The paste event is built by hand because it has to carry files.
  const clipboardData = new DataTransfer()
  for (const name of ['a.pdf', 'b.exe']) clipboardData.items.add(new File(['x'], name))
  composer.element().dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  await expect.element(page.getByRole('alert')).toHaveTextContent('b.exe: This type of file')
  // Emptying the start leaves a range with nothing but an end. The strict comparison below would
  // also notice a start that is present but undefined.
  await page.getByRole('spinbutton', { name: 'a.pdf from' }).clear()
  await composer.fill('Read it')
  await button('Send').click()
  await expect.poll(() => runtime.send.mock.lastCall?.[0].attachments).toStrictEqual([{ id: 'pdf', range: { end: 4 } }])
})

test('the canvas follows a receipt that came before its node, until the user presses outside the panel', async () => {
  // The receipt names a window that the canvas doesn't have yet.
  const operations = [
    {
      id: 'a',
      tool: 'submit_image_generation',
      status: 'returned' as const,
      dispatched: true,
      startedAt: 5,
      references: [{ windowId: 'late' }],
    },
  ]
  const running = conversation({ status: 'running', startedAt: 5, messages: [{ id: 'm', role: 'assistant', text: '', operations }] })
  const { editor, runtime } = await openDock(running)
  const stop = productionFocusActions(editor).follow()
  // A press inside the panel must not end the following, unlike the one on the body further down.
  await composer.click()
  // The node arrives after its receipt, and the focus has to catch up with it.
  editor.saveDocument({ ...editor.documentRef.current, windows: [createSampleWindow({ id: 'late' })] })
  await expect.poll(() => productionFocus.get(editor)).toEqual({ windowId: 'late', heldBy: 'assistant' })
  document.body.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }))
  await expect.poll(() => productionFocus.get(editor)).toBeNull()
  // A later startedAt stands for a new turn, in which following is on again although the user had
  // pressed outside during the last one.
  runtime.state.mockResolvedValue({ ...running, startedAt: 9 })
  await expect.poll(() => dockOf(editor).getState()).toMatchObject({ following: true, open: true })
  stop()
})

test('when the work is done, the whole canvas is lit again, and in view is all that was made or changed', async () => {
  const change = { tool: 'update_shot', status: 'returned' as const, dispatched: true, startedAt: 5 }
  // Both changes start at the same time, so their order in the list decides: the focus goes to
  // 'film', the last one.
  const operations = ['clip', 'film'].map((windowId) => ({ ...change, id: windowId, references: [{ windowId }] }))
  const running = conversation({ status: 'running', startedAt: 5, messages: [{ id: 'm', role: 'assistant', text: '', operations }] })
  const { editor, runtime } = await openDock(running)
  // Watches from before the windows exist, so the comparison at the end would also catch a reveal
  // that came too early.
  const reveal = vi.spyOn(editor, 'revealWindows')
  editor.saveDocument({ ...editor.documentRef.current, windows: ['clip', 'film', 'other'].map((id) => createSampleWindow({ id })) })
  await expect.poll(() => productionFocus.get(editor)?.windowId).toBe('film')
  // Closing the panel must not end the focus while the turn still runs. Only the status 'ready'
  // does that.
  dockOf(editor).setState({ open: false })
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  expect(productionFocus.get(editor)?.heldBy).toBe('assistant')
  runtime.state.mockResolvedValue({ ...running, status: 'ready' })
  await expect.poll(() => productionFocus.get(editor)).toBeNull()
  // One call with one argument, which is a list, hence the three brackets. The latest change comes
  // first, and 'other' is left out because no operation refers to it.
  expect(reveal.mock.calls).toEqual([[['film', 'clip']]])
})

test('an agent of the user’s own is tested and saved, and the engines are looked for again', async () => {
  const { runtime } = await openDock(null)
  await button('Connection and costs').click()
  await button('Local agents').click()
  await page.getByRole('combobox', { name: 'Choose an agent' }).click()
  await page.getByRole('option', { name: /^Another agent/ }).click()
  // The spaces around the name must be gone when it is saved.
  await page.getByRole('textbox', { name: 'Name' }).fill(' Mine ')
  // A name alone isn't enough: without a command there is nothing to save.
  await expect.element(button('Save')).toBeDisabled()
  await page.getByRole('textbox', { name: 'Command' }).fill('mine')
  await button('Test').click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('not found')
  // Each line is one argument. The empty line is dropped, and 'two words' stays a single argument.
  // Editing the field also takes away the result of the earlier test, which no longer fits.
  await page.getByRole('textbox', { name: 'Arguments' }).fill('--acp\n\ntwo words')
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument()
  // Forgets the searches made so far, so the count below covers only the one after saving.
  runtime.discover.mockClear()
  await button('Save').click()
  await expect.element(page.getByText('Saved.')).toBeVisible()
  expect(runtime.saveConfiguration).toHaveBeenCalledWith(expect.objectContaining({ name: 'Mine', args: ['--acp', 'two words'] }))
  expect(runtime.discover).toHaveBeenCalledOnce()
})

test('keys stay with the panel when the control that had the focus is disabled, until the user presses elsewhere', async () => {
  const { runtime } = await openDock(null)
  // Gets one entry for each key press: true if the canvas would have acted on it.
  const reachedCanvas: boolean[] = []
  const listener = (event: KeyboardEvent) => reachedCanvas.push(!isCanvasEditableEvent(event))
  window.addEventListener('keydown', listener)
  // Runs even if the test fails, so the listener can't reach into later tests.
  onTestFinished(() => window.removeEventListener('keydown', listener))
  await button('Connection and costs').click()
  // The search never ends, so the pressed button stays disabled and the focus falls to the body.
  runtime.discover.mockImplementation(() => new Promise(() => {}))
  await button('Check again').click()
  await expect.poll(() => document.activeElement).toBe(document.body)
  await userEvent.keyboard('{Backspace}')
  // A press outside the panel closes it and gives the keys back to the canvas, which is why the
  // second Backspace counts as true.
  await page.elementLocator(document.documentElement).click({ position: { x: 900, y: 5 } })
  await expect.element(button('Local agents')).not.toBeInTheDocument()
  await userEvent.keyboard('{Backspace}')
  expect(reachedCanvas).toEqual([false, true])
})

test('a budget outside its range holds the request back, and a credit cap stays in sight on any model', async () => {
  const { runtime } = await openDock(conversation({ source: 'cloud', cloudModelId: 'sky' }))
  const cap = page.getByRole('spinbutton', { name: /credits/ })
  await composer.fill('Go on')
  await button('Budget and follow-up').click()
  // The value is outside the range for credits, and one bad limit is enough to block a request
  // that has its text.
  await cap.fill('-1')
  await expect.element(button('Send')).toBeDisabled()
  await page.getByRole('combobox', { name: 'Model' }).click()
  // Moves to the user's own text model. The cap must still be there to correct, or the request
  // would stay blocked with no visible reason.
  await page.getByRole('option', { name: 'own' }).click()
  await button('Budget and follow-up').click()
  await cap.fill('12.5')
  await button('Send').click()
  await expect.poll(() => runtime.send.mock.lastCall?.[0]).toMatchObject({ source: 'local_byok', budget: { cloudCredits: 12.5 } })
})

test('a limit holds for the next request only, and credits can be capped on any model', async () => {
  const { runtime } = await openDock(null)
  runtime.send.mockResolvedValue(conversation())
  // Returns the budget of the latest request. Waiting for the empty text box makes sure that the
  // send has gone through before the next one is written.
  const send = async (words: string) => {
    await composer.fill(words)
    await button('Send').click()
    await expect.element(composer).toHaveTextContent(/^$/)
    return runtime.send.mock.lastCall?.[0].budget
  }
  await button('Budget and follow-up').click()
  await page.getByRole('spinbutton', { name: /credits/ }).fill('12.5')
  await page.getByRole('spinbutton', { name: 'Media generations' }).fill('3')
  expect(await send('Draw three')).toMatchObject({ mediaGenerations: 3, cloudCredits: 12.5 })
  // The second request must have neither of the two limits left over, so the whole budget is
  // compared with the default.
  expect(await send('Draw more')).toStrictEqual(DEFAULT_ASSISTANT_BUDGET)
})

test('whoever is out of credits can buy some where it is said, and a spent budget names its limit', async () => {
  const { runtime } = await openDock(conversation({ status: 'failed', error: 'AGENT_CLOUD_INSUFFICIENT_CREDITS' }))
  // Listens before the click, as the event may be sent during it. If it never comes, the test ends
  // by its time limit.
  const asked = new Promise((resolve) => window.addEventListener(creditRechargeRequestedEvent, resolve, { once: true }))
  await button('Buy credits').click()
  await asked
  const limits = { ...DEFAULT_ASSISTANT_BUDGET, minutes: 5 }
  // Holds only the fields this test needs, with a cast for the rest.
  const run = { limits, status: 'budget_exhausted', exhausted: 'minutes' } as AssistantConversation['run']
  runtime.send.mockResolvedValue(conversation({ status: 'failed', error: 'AGENT_BUDGET_EXHAUSTED', run }))
  runtime.state.mockImplementation(() => new Promise(() => {}))
  await button('Try again').click()
  // The number comes from the limits of the run, which is why they differ from the default here.
  await expect.element(page.getByRole('alert')).toHaveTextContent('Minutes: 5 reached.')
})

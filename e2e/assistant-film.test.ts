import { expect, onTestFinished, test, vi } from 'vitest'
import { toRecord } from '#schema/record-reading'
import { startStandIns } from '../stand-ins'
import type { AssistantStep, AssistantView, ScriptedAssistant } from '../stand-ins/text-model/assistant/scripted-assistant'
import { type CallTool, expectFilmOnCanvas, FILM_CHARGES, makeFilm } from './agent-film'
import { ask, chooseCreateMode, panelOf } from './assistant-dock'
import { button } from './generation-steps'
import { startKeychain } from './keychain'
import { WAITING } from './main-road'
import { startStudio } from './studio'

test('the assistant makes a film on one request, and each picture, clip and step of its model is paid once', async () => {
  const { env, ledger, textModel, close } = await startStandIns()
  onTestFinished(close)
  const { page } = await startStudio({ environment: { ...env, ...(await startKeychain()) } })
  await button(page, 'New project').click()
  await button(page, 'Assistant').click()
  await chooseCreateMode(page)
  const model = playModel(textModel.assistant)
  await ask(page, 'Make a short film about a lighthouse keeper')
  const projectId = await page.evaluate(async () => (await window.tovan!.localStore.getActiveProjectId())!)

  const allowExport = async () => {
    await panelOf(page).getByRole('alert').getByText('film.mp4').waitFor(WAITING)
    await button(page, 'Allow').click()
  }
  await makeFilm(async (name, args) => {
    const [result] = await Promise.all([model.call(name, args), name === 'export_composition' && allowExport()])
    return result
  }, projectId)
  await model.say({ text: 'The film is ready.' })
  await panelOf(page).getByText('The film is ready.').waitFor(WAITING)

  const readState = () => page.evaluate((id) => window.tovan!.agentRuntime.state(id), projectId)
  await expect.poll(readState, WAITING).toMatchObject({ status: 'ready' })
  await expectFilmOnCanvas(page, projectId)
  const steps = ledger.of({ step: 'assistant' })
  const tokens = steps.reduce((sum, { amount }) => sum + amount, 0)
  expect(ledger.charges.filter((charge) => !steps.includes(charge)).map(({ unit }) => unit)).toEqual(FILM_CHARGES)
  expect((await readState())?.run?.usage).toMatchObject({ mediaGenerations: 4, textCalls: steps.length, tokens, reservedTokens: 0 })
}, 240_000)

/** The journey decides each step of the model, and reads what the model is shown of a call at its next one. */
function playModel(assistant: ScriptedAssistant) {
  let open: { view: AssistantView; answer: (step: AssistantStep) => void } | undefined
  const holdNextStep = () => assistant.script((view) => new Promise((answer) => (open = { view, answer })))
  const reachStep = () => vi.waitUntil(() => open, WAITING)
  const say = async (step: AssistantStep) => {
    const { answer } = await reachStep()
    open = undefined
    holdNextStep()
    answer(step)
  }
  const call: CallTool = async (name, args) => {
    await say({ calls: [{ name, args: toRecord(args) }] })
    const result = (await reachStep()).view.results.at(-1)?.value
    // Of a long result a model is shown the short members.
    return toRecord(toRecord(result).overview).fields ?? result
  }
  holdNextStep()
  return { call, say }
}

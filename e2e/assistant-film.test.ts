import { expect, onTestFinished, test, vi } from 'vitest'
import { toList, toRecord } from '#schema/record-reading'
import type { EvidencePage } from '../main/production-tools/evidence-page'
import { startStandIns } from '../stand-ins'
import type { AssistantStep, AssistantView, ScriptedAssistant } from '../stand-ins/text-model/assistant/scripted-assistant'
import { type CallTool, expectAgentFilm, makeFilm } from './agent-film'
import { ask, chooseCreateMode, panelOf } from './assistant-dock'
import { dropFiles } from './drop-files'
import { button } from './generation-steps'
import { startKeychain } from './keychain'
import { writeChapter } from './main-road'
import { startStudio } from './studio'

test('the assistant makes a film on one request, and each picture, clip and step of its model is paid once', async () => {
  const { env, ledger, textModel, close } = await startStandIns()
  onTestFinished(close)
  const { page } = await startStudio({ environment: { ...env, ...(await startKeychain()) } })
  await button(page, 'New project').click()
  await button(page, 'Add a node').waitFor()
  await dropFiles(page, [writeChapter()])
  await page.locator('[data-canvas-window]').waitFor()
  await button(page, 'Assistant').click()
  await chooseCreateMode(page)
  const model = playModel(textModel.assistant)
  await ask(page, 'Make a short film of this chapter')
  const projectId = await page.evaluate(async () => (await window.tovan!.localStore.getActiveProjectId())!)

  const allowExport = async () => {
    await panelOf(page).getByRole('alert').getByText('film.mp4').first().waitFor()
    await button(page, 'Allow').click()
  }
  const call: CallTool = async (name, args) => {
    const [result] = await Promise.all([model.call(name, args), name === 'export_composition' && allowExport()])
    return result
  }
  const { nodes } = await call('get_canvas_document', { projectId, view: 'summary' })
  const chapter = await call('get_canvas_document', { projectId, windowIds: [nodes[0].windowId] })
  const film = await makeFilm(call, projectId, chapter.nodes[0].data.text)
  await model.say({ text: 'The film is ready.' })
  await panelOf(page).getByText('The film is ready.').waitFor()

  const readState = () => page.evaluate((id) => window.tovan!.agentRuntime.state(id), projectId)
  await expect.poll(readState).toMatchObject({ status: 'ready' })
  const steps = ledger.of({ step: 'assistant' })
  await expectAgentFilm(page, film, ledger, Array(steps.length).fill('assistant'))
  const tokens = steps.reduce((sum, { amount }) => sum + amount, 0)
  const scriptCalls = 1
  expect((await readState())?.run?.usage).toMatchObject({ textCalls: steps.length + scriptCalls, tokens, reservedTokens: 0 })
})

/** The journey decides each step of the model, and reads what the model is shown of a call at its next one. */
function playModel(assistant: ScriptedAssistant) {
  let open: { view: AssistantView; answer: (step: AssistantStep) => void } | undefined
  const holdNextStep = () => assistant.script((view) => new Promise((answer) => (open = { view, answer })))
  const reachStep = () => vi.waitUntil(() => open)
  const say = async (step: AssistantStep) => {
    const { answer } = await reachStep()
    open = undefined
    holdNextStep()
    answer(step)
  }
  const callOnce = async (name: string, args?: object) => {
    await say({ calls: [{ name, args: toRecord(args) }] })
    return (await reachStep()).view.results.at(-1)?.value
  }

  /** Of a long result a model is shown a page, and reads on from there. */
  const call: CallTool = async (name, args) => {
    const result = await callOnce(name, args)
    const { evidenceId, overview } = toRecord(result)
    const read = async (pointer: string, offset = 0) =>
      readOn((await callOnce('read_studio_evidence', { evidenceId, pointer, offset, limit: 50 })) as EvidencePage)
    async function readOn(page: EvidencePage): Promise<unknown> {
      if (page.kind === 'value') return page.value
      const rest = page.nextOffset === undefined ? undefined : await read(page.pointer, page.nextOffset)
      if (page.kind === 'text') return page.text + ((rest as string) ?? '')
      const entries: [string, unknown][] = []
      for (const [key, entry] of Object.entries(page.kind === 'array' ? page.items : page.fields)) {
        const { readPointer } = toRecord(entry)
        entries.push([key, typeof readPointer === 'string' ? await read(readPointer) : entry])
      }
      if (page.kind === 'array') return [...entries.map(([, entry]) => entry), ...toList(rest)]
      return { ...Object.fromEntries(entries), ...toRecord(rest) }
    }
    return overview ? readOn(overview as EvidencePage) : result
  }
  holdNextStep()
  return { call, say }
}

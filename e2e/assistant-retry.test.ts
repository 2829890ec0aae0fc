import type { Page } from 'playwright'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { DEFAULT_ASSISTANT_BUDGET } from '#schema/records/assistant-budget'
import type { AssistantTurnInput } from '#schema/records/assistant-conversation'
import { startStandIns } from '../stand-ins'
import { button, openProject } from './generation-steps'
import { startKeychain } from './keychain'
import { signIn } from './sign-in'
import { startStudio } from './studio'

const WAITING = { interval: 250 }

test('a turn that has ordered a video is killed and tried again: the video arrives, and is paid once', async () => {
  const { env, cloud, textModel, close } = await startStandIns()
  onTestFinished(close)
  const environment = { ...env, ...cloud.env, ...(await startKeychain()) }
  const studio = await startStudio({ environment })
  await signIn(studio.page, cloud)
  await button(studio.page, 'New project').click()
  await button(studio.page, 'Add a node').click()
  await studio.page.getByRole('dialog').getByRole('button', { name: 'Video' }).first().click()
  const projectId = await studio.page.evaluate(async () => (await window.tovan!.localStore.getActiveProjectId())!)
  const readNodes = (page: Page) =>
    page.evaluate(async (id) => ((await window.tovan!.localStore.getCanvasDocument(id))?.windows ?? []) as CanvasWindow[], projectId)
  const canvasWindowId = await vi.waitUntil(async () => (await readNodes(studio.page))[0]?.id, WAITING)
  // Five seconds of video cost 20 credits, as the ledger shows at the end, so a cap of 30 has room
  // for one clip and none for a second: 20 + 20 = 40.
  const request: AssistantTurnInput = {
    projectId,
    engine: 'builtin',
    editable: true,
    prompt: 'Film the ferry as it leaves',
    budget: { ...DEFAULT_ASSISTANT_BUDGET, cloudCredits: 30 },
    goal: { mode: 'follow', maxRepairPasses: 0, preserveDialogue: true },
  }
  // The page is a parameter because the restart brings a new one, while `projectId` holds for
  // both.
  const send = (page: Page, input: AssistantTurnInput) => page.evaluate((turn) => window.tovan!.agentRuntime.send(turn), input)
  const state = (page: Page) => page.evaluate((id) => window.tovan!.agentRuntime.state(id), projectId)
  const order = (video: object) => ({ calls: [{ name: 'submit_video_generation', args: { projectId, durationSeconds: 5, ...video } }] })
  const ferry = order({ canvasWindowId, prompt: 'The ferry leaves' })

  // The task stays in `processing` until this is set to 0 further down, so the video can't arrive
  // before the kill.
  cloud.tasks.runningPolls = Infinity
  // After the order the model's next answer never comes, which holds the turn open.
  textModel.assistant.script(ferry, () => new Promise(() => {}))
  const { messages } = await send(studio.page, request)
  // Killed any sooner, the program might not have ordered anything yet.
  await expect.poll(() => cloud.tasks.all.map(({ status }) => status), WAITING).toEqual(['processing'])
  studio.process.kill('SIGKILL')
  await studio.quit()

  const { page } = await startStudio({ environment, userDataFolder: studio.userDataFolder })
  await openProject(page)
  expect(await state(page)).toMatchObject({ status: 'ready', interrupted: true })
  // The second video is over the cap only because the first attempt still counts.
  textModel.assistant.script(ferry, order({ prompt: 'Gulls follow it' }), { text: 'The ferry is on its way.' })
  await send(page, { ...request, retryMessageId: messages[0]!.id })
  await expect.poll(async () => (await state(page))?.run?.status, WAITING).toBe('waiting')
  // The last result that the model was given is the refusal of the gulls.
  expect(JSON.stringify(textModel.assistant.views.at(-1)?.results.at(-1))).toContain('AGENT_BUDGET_EXHAUSTED')

  cloud.tasks.runningPolls = 0
  await expect
    .poll(() => state(page), WAITING)
    .toMatchObject({ status: 'ready', run: { status: 'completed', usage: { mediaGenerations: 1, reservedCredits: 20 } } })
  expect(await readNodes(page)).toMatchObject([{ data: { status: 'complete' } }])
  expect(cloud.tasks.all).toHaveLength(1)
  expect(cloud.ledger.of({ unit: 'credits' })).toMatchObject([{ amount: 20 }])
})

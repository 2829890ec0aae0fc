import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { startStandIns } from '../stand-ins'
import type { AssistantView } from '../stand-ins/text-model/assistant/scripted-assistant'
import { ask, chooseCreateMode, panelOf } from './assistant-dock'
import { button, openProject, readNode } from './generation-steps'
import { startKeychain } from './keychain'
import { newUserDataFolder, startStudio } from './studio'

/** What the last call answered. */
const answered = ({ results }: AssistantView) => results.at(-1)?.value as Record<string, string> & { id: string }[]

test('a clip that the assistant has ordered outlives the program, and the film that it exports is saved from its node', async () => {
  const { env, ledger, media, textModel, close } = await startStandIns()
  onTestFinished(close)
  const environment = { ...env, ...(await startKeychain()) }
  const studio = await startStudio({ environment })
  await studio.page.evaluate(() => window.tovan!.byok!.setRoute('video', 'volcengine'))
  await button(studio.page, 'New project').click()
  await button(studio.page, 'Assistant').click()
  await chooseCreateMode(studio.page)
  const projectId = await studio.page.evaluate(async () => (await window.tovan!.localStore.getActiveProjectId())!)

  let episodeId = ''
  media.ark.faults.at('poll', { kind: 'stall' })
  textModel.assistant.script(
    { calls: [{ name: 'upsert_episode', args: { projectId, title: 'Gulls' } }] },
    (view) => {
      episodeId = answered(view).id!
      const shots = [{ index: 1, prompt: 'Gulls rise', durationSeconds: 4 }]
      return { calls: [{ name: 'replace_episode_shots', args: { episodeId, shots } }] }
    },
    (view) => ({ calls: [{ name: 'submit_video_generation', args: { shotId: answered(view)[0]!.id, prompt: 'Gulls rise' } }] }),
    { text: 'The gulls are on their way.' },
  )
  await ask(studio.page, 'Film the gulls')
  await panelOf(studio.page).getByText('The gulls are on their way.').waitFor()
  await expect.poll(() => readNode(studio.page, 'Gulls rise')).toMatchObject({ generationTaskId: expect.any(String) })
  await expect.poll(() => ledger.of({ step: 'submit' }).length).toBe(1)
  studio.process.kill('SIGKILL')
  await studio.quit()

  media.ark.faults.clear()
  const { page, chooseInDialogs } = await startStudio({ environment, userDataFolder: studio.userDataFolder })
  await openProject(page)
  await expect.poll(() => readNode(page, 'Gulls rise')).toMatchObject({ status: 'complete' })
  expect(ledger.of({ step: 'submit' })).toHaveLength(1)

  await button(page, 'Assistant').click()
  textModel.assistant.script(
    { calls: [{ name: 'sync_episode_to_canvas', args: { projectId, episodeId } }] },
    (view) => ({ calls: [{ name: 'export_composition', args: { projectId, windowId: answered(view).compositionWindowId } }] }),
    { text: 'Here is the film.' },
  )
  await ask(page, 'Export it')
  await panelOf(page).getByText('Here is the film.').waitFor()
  await button(page, 'Close').click()

  const [fromNode, fromList] = ['node.mp4', 'list.mp4'].map((name) => join(newUserDataFolder(), name)) as [string, string]
  const film = page.locator('[data-canvas-window]').filter({ has: button(page, 'Open the cutting room') })
  await film.click({ position: { x: 20, y: 110 } })
  chooseInDialogs(fromNode)
  await page.getByRole('toolbar', { name: 'Node actions' }).getByRole('button', { name: 'Download' }).click()
  await expect.poll(() => existsSync(fromNode)).toBe(true)
  await film.getByRole('button', { name: 'Open the cutting room' }).click()
  await button(page, 'Exports').click()
  chooseInDialogs(fromList)
  await button(page, 'Save the film').click()
  await expect.poll(() => existsSync(fromList)).toBe(true)
})

import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { createSamplePdf } from '../main/scripts/novel-documents/sample-pdf'
import { startStandIns } from '../stand-ins'
import { ask, chooseCreateMode, panelOf } from './assistant-dock'
import { button, openProject } from './generation-steps'
import { startKeychain } from './keychain'
import { newUserDataFolder, startStudio } from './studio'

test('the assistant draws from a document, asks before it reads the disk, can be stopped, and goes on after a restart', async () => {
  const standIns = await startStandIns()
  onTestFinished(standIns.close)
  const { assistant } = standIns.textModel
  const environment = { ...standIns.env, ...(await startKeychain()) }
  const studio = await startStudio({ environment })
  const { page } = studio
  const panel = panelOf(page)
  await button(page, 'New project').click()
  await button(page, 'Assistant').click()

  const story = join(newUserDataFolder(), 'ferry.pdf')
  // Ten chapters, numbered from 1, so that a last page of 9 exists and is still over the limit of
  // 8.
  writeFileSync(story, createSamplePdf(Array.from({ length: 10 }, (_, place) => `Ferry chapter ${place + 1}`)))
  // The answer for the file dialog has to be in place before the click that opens it.
  studio.chooseInDialogs(story)
  await button(page, 'Attach files').click()
  await chooseCreateMode(page)
  const lastPage = panel.getByRole('spinbutton', { name: 'ferry.pdf to' })
  await lastPage.fill('9')
  await ask(page, 'Draw the last ferry')
  await panel.getByText(/up to 8 pages/).waitFor()
  // No view yet means that the range was turned down before the model was asked.
  expect(assistant.views).toHaveLength(0)

  // The question isn't typed again: the refused one is still there to be sent.
  await lastPage.fill('2')
  await button(page, 'Send').click()
  await panel.getByText(/I have ordered the picture/).waitFor()
  expect(assistant.views[0]).toMatchObject({ request: expect.stringContaining('Ferry chapter 2'), mediaCount: 2 })
  await page.locator('[data-canvas-window] img').first().waitFor()

  // The selected node goes with the request, and keys in the panel never reach it.
  await button(page, 'Assistant').click()
  await page.locator('[data-canvas-window]').click()
  await page.getByRole('region', { name: 'Generation panel' }).waitFor()
  await button(page, 'Assistant').click()
  await page.getByRole('region', { name: 'Generation panel' }).waitFor({ state: 'hidden' })
  await panel.getByRole('button', { name: /^Steps/ }).press('Backspace')
  // The second answer is 16 × 2,000 = 32,000 characters long and has pauses, so it is still coming
  // in when Stop is clicked.
  assistant.script(
    { calls: [{ name: 'import_local_asset', args: { filePath: story } }] },
    { text: 'Thinking aloud. '.repeat(2000), pauseMs: 100 },
  )
  await ask(page, 'Take in my file')
  await panel.getByRole('alert').getByText(story, { exact: true }).waitFor()
  await button(page, 'Decline').click()
  await panel.getByText(/^About: /).waitFor()
  await panel.getByText(/Thinking aloud/).waitFor()
  await button(page, 'Stop').click()
  await panel.getByText(/^Stopped\./).waitFor()
  await studio.quit()

  const { page: again } = await startStudio({ userDataFolder: studio.userDataFolder, environment })
  await openProject(again)
  await button(again, 'Assistant').click()
  await panelOf(again).getByText('Take in my file').waitFor()
  await panelOf(again).getByRole('combobox', { name: 'Mode', exact: true }).getByText('Create').waitFor()
  assistant.script({ text: 'The ferry is on the canvas.' })
  await ask(again, 'Where were we?')
  await panelOf(again).getByText('The ferry is on the canvas.').waitFor()
  expect(assistant.views.at(-1)?.conversation).toContain('Draw the last ferry')
  // One submit over both runs: neither the restart nor the later questions ordered a second
  // picture.
  expect(standIns.ledger.of({ step: 'submit' })).toHaveLength(1)
})

import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright'
import { expect, onTestFinished, test } from 'vitest'
import { startStandIns } from '../stand-ins'
import { makeSamplePicture } from '../stand-ins/sample-media'
import { startKeychain } from './keychain'
import { newUserDataFolder, startStudio } from './studio'

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })
const clickCard = (page: Page, name: string, button: 'left' | 'right' = 'left') =>
  page.getByRole('button', { name, exact: true }).click({ button, position: { x: 60, y: 40 } })

/** Ends in the editor, with the picture of a new character on its way. */
async function generateCharacter(beforeGenerating?: (standIns: Awaited<ReturnType<typeof startStandIns>>) => void) {
  const standIns = await startStandIns()
  onTestFinished(() => standIns.close())
  const studio = await startStudio({ environment: { ...standIns.env, ...(await startKeychain()) } })
  const { page } = studio
  const { id } = await page.evaluate(() => window.tovan!.localStore.createWorld({ name: 'Harbour' }))
  await clickCard(page, 'Harbour')
  await button(page, 'New').first().click()
  // Not the preview of the style, which opens under a pointer that stays where the editor's buttons were.
  const editor = page.locator('[data-slot=drawer-content]')
  await editor.getByRole('textbox').first().fill('Ann')
  await editor.getByRole('textbox').nth(1).fill('A young woman in a yellow raincoat, with short black hair')
  beforeGenerating?.(standIns)
  await editor.getByRole('button', { name: /^Generate/ }).click()
  return {
    ...studio,
    ...standIns,
    editor,
    readWorld: async () => (await page.evaluate((worldId) => window.tovan!.localStore.getWorld(worldId), id))!,
    readStatus: async () =>
      (await page.evaluate((worldId) => window.tovan!.localStore.listWorldAssetGenerationStates(worldId), id))[0]?.state.status,
  }
}

test('a character gets a generated picture and an uploaded one, and comes back with both after a deletion', async () => {
  const { page, editor, ledger, readWorld, chooseInDialogs } = await generateCharacter()
  const readSources = async () => (await readWorld()).assetImageVersions.map(({ source }) => source).sort()
  await expect.poll(readSources).toEqual(['generated'])
  await editor.getByRole('img', { name: 'Ann' }).first().waitFor()

  const file = join(newUserDataFolder(), 'ann.png')
  writeFileSync(file, await makeSamplePicture({ width: 1280, height: 720, label: 'Ann' }))
  chooseInDialogs(file)
  const generated = await editor.getByRole('img', { name: 'Ann' }).first().getAttribute('src')
  await editor
    .getByRole('button', { name: /^Upload/ })
    .first()
    .click()
  await expect.poll(() => editor.getByRole('img', { name: 'Ann' }).first().getAttribute('src')).not.toBe(generated)
  await button(page, 'Save').click()
  await editor.waitFor({ state: 'detached' })
  expect(await readSources()).toEqual(['generated', 'uploaded'])

  const { voiceProfile, primarySheetBlobHash } = (await readWorld()).characters[0]!
  await clickCard(page, 'Ann', 'right')
  await page.getByRole('menuitem', { name: 'Delete' }).click()
  await button(page, 'Ann').waitFor({ state: 'detached' })
  await button(page, 'Undo').click()
  await button(page, 'Ann').waitFor()
  expect((await readWorld()).characters).toMatchObject([{ voiceProfile, primarySheetBlobHash }])
  expect(await readSources()).toEqual(['generated', 'uploaded'])
  expect(ledger.of({ service: 'kie' })).toHaveLength(1)
})

test('a run outlasts a reload, and stays stopped while its progress still arrives', async () => {
  const { page, editor, media, ledger, readStatus } = await generateCharacter(({ media }) => (media.kie.desk.runningPolls = 1000))
  await expect.poll(readStatus).toBe('generating')
  await page.reload()
  await clickCard(page, 'Ann')
  await editor.getByRole('button', { name: /^Stop/ }).last().click()
  await page.getByRole('alertdialog').getByRole('button', { name: /^Stop/ }).click()
  await expect.poll(readStatus).toBe('idle')
  const requests = media.kie.requests.length
  await expect.poll(() => media.kie.requests.length).toBeGreaterThan(requests + 1)
  expect(await readStatus()).toBe('idle')
  expect(ledger.of({ service: 'kie' })).toHaveLength(1)
})

import { createHash } from 'node:crypto'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { startStandIns } from '../stand-ins'
import { makeSampleVoice } from '../stand-ins/sample-media'
import { clickForNotice } from './generation-steps'
import { startKeychain } from './keychain'
import { newUserDataFolder, startStudio } from './studio'

test('a character is drawn, refined, taken back to its first picture and given a voice, and no edit is lost with the window', async () => {
  const standIns = await startStandIns()
  onTestFinished(standIns.close)
  const { page, chooseInDialogs } = await startStudio({ environment: { ...standIns.env, ...(await startKeychain()) } })
  const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
  const field = (name: string) => page.getByRole('textbox', { name })
  const worldId = await page.evaluate(async () => {
    const { localStore } = window.tovan!
    const { id } = await localStore.createWorld({ name: 'Harbour' })
    await localStore.createCharacter(id, { name: 'Ann' })
    return id
  })
  const readWorld = async () => (await page.evaluate((id) => window.tovan!.localStore.getWorld(id), worldId))!
  const readAnn = async () => (await readWorld()).characters[0]!
  const countVersions = async () => (await readWorld()).assetImageVersions.length
  for (const name of ['Harbour', 'Ann']) await button(name).click({ position: { x: 60, y: 40 } })

  await field('Appearance').fill('A young woman in a yellow raincoat, with short black hair')
  expect(await field('Final prompt').inputValue()).toContain('yellow raincoat')
  await button('Generate image').click()
  await expect.poll(countVersions).toBe(1)
  const first = (await readAnn()).primarySheetBlobHash

  const download = join(newUserDataFolder(), 'Ann.png')
  chooseInDialogs(download)
  await clickForNotice(button('Download'), 'File saved')
  expect(`sha256:${createHash('sha256').update(readFileSync(download)).digest('hex')}`).toBe(first)

  await button('Refine image').click()
  await field('What should change').fill('Make the raincoat red')
  await button('Refine image').click()
  await expect.poll(countVersions).toBe(2)
  await expect.poll(() => field('What should change').inputValue()).toBe('')
  await button('Stop refining').click()
  expect((await readAnn()).primarySheetBlobHash).not.toBe(first)

  await button('History').click()
  await page.getByRole('region', { name: 'Image history' }).getByRole('button').last().click()
  await expect.poll(async () => (await readAnn()).primarySheetBlobHash).toBe(first)
  expect(standIns.ledger.of({ service: 'kie' })).toHaveLength(2)

  await button(/^Voice/).click()
  await page.getByRole('tabpanel').getByRole('button', { name: 'Play sample' }).first().click()
  await button('Stop sample').first().waitFor()
  const file = join(newUserDataFolder(), 'Harbour voice.wav')
  writeFileSync(file, await makeSampleVoice({ name: 'Ann', seconds: 3 }))
  chooseInDialogs(file)
  await page.getByRole('tab', { name: 'Uploaded' }).click()
  await button('Upload voice').click()
  await expect.poll(async () => (await readAnn()).voiceProfile).toMatchObject({ name: 'Harbour voice', source: 'uploaded' })
  await page
    .getByRole('tabpanel')
    .getByRole('button', { name: /^Harbour voice/ })
    .click()
  await page.getByRole('radio', { name: 'Female' }).click()
  await expect.poll(async () => (await readAnn()).voiceProfile.gender).toBe('female')

  await field('Name').fill('Ann Lee')
  await (await page.context().newCDPSession(page)).send('Page.close')
  await button('Save and close').click()
  await expect.poll(async () => (await readAnn()).name).toBe('Ann Lee')
})

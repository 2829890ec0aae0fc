import type { Locator, Page } from 'playwright'
import { expect, onTestFinished, test } from 'vitest'
import { startCloudStandIn } from '../stand-ins/cloud'
import { button } from './generation-steps'
import { startKeychain } from './keychain'
import { dialogButton, prepareShots, readCanvas, readStatuses, writeStoryboard } from './main-road'
import { signIn } from './sign-in'
import { startStudio } from './studio'

/** Answers the price that the dialog showed. */
async function confirmBatch(page: Page, count: number): Promise<number> {
  const price = Number(
    await page
      .getByRole('dialog', { name: 'Generate shot videos' })
      .getByTitle(/^Estimated/)
      .textContent(),
  )
  await button(page, `Generate (${count})`).click()
  return price
}

test('each asset and each shot is paid for once at the price that was shown, through undo, redo and a crash', async () => {
  const cloud = await startCloudStandIn()
  onTestFinished(() => cloud.close())
  const environment = { ...cloud.env, ...(await startKeychain()) }
  const studio = await startStudio({ environment })
  const account = await signIn(studio.page, cloud)
  await writeStoryboard(studio.page)
  await studio.page.getByRole('tab', { name: /^Assets/ }).click()
  const picturePrice = await studio.page.getByRole('button', { name: /^Generate all assets · \d+ credits$/ }).textContent()
  const script = await prepareShots(studio.page)
  const pictures = cloud.ledger.of({ step: 'submit-image' })
  expect(picturePrice).toContain(` ${pictures.reduce((sum, { amount }) => sum + amount, 0)} `)
  const count = script.data.script!.shots.length
  const balance = cloud.credits.balance(account.id)
  const spent = () => balance - cloud.credits.balance(account.id)

  cloud.tasks.runningPolls = Infinity
  await dialogButton(studio.page, 'Generate videos').click()
  await studio.page.getByRole('checkbox', { name: `Deselect clip ${count}` }).click()
  const firstPrice = await confirmBatch(studio.page, count - 1)
  await expect.poll(spent).toBe(firstPrice)
  await button(studio.page, 'Undo').click()
  await button(studio.page, 'Redo').click()
  await expect.poll(async () => (await readCanvas(studio.page)).groups.at(-1)?.windowIds).toHaveLength(count - 1)
  studio.process.kill('SIGKILL')
  await studio.quit()

  cloud.tasks.runningPolls = 0
  const { page } = await startStudio({ environment, userDataFolder: studio.userDataFolder })
  await page.getByText(script.title).first().click()
  await expect.poll(() => readStatuses(page)).toEqual(Array(count - 1).fill('complete'))
  expect(spent()).toBe(firstPrice)

  await page.locator('.script-card').click({ position: { x: 20, y: 20 } })
  await button(page, 'Generate videos').click()
  const secondPrice = await confirmBatch(page, 1)
  await expect.poll(() => readStatuses(page)).toEqual(Array(count).fill('complete'))
  await button(page, 'Undo').click()
  await expect.poll(() => readStatuses(page)).toHaveLength(count - 1)
  await button(page, 'Redo').click()
  await expect.poll(() => readStatuses(page)).toEqual(Array(count).fill('complete'))

  const { videos, groups } = await readCanvas(page)
  expect(groups.map(({ windowIds }) => windowIds)).toContainEqual(videos.map(({ id }) => id))
  await page.locator('.script-card').click({ position: { x: 20, y: 20 } })
  await expect.poll(() => button(page, 'Generate videos').isDisabled()).toBe(true)
  expect([spent(), cloud.ledger.of({ step: 'submit-video' }).length]).toEqual([firstPrice + secondPrice, count])
})

test('a shot that is tried, and its guide, cost what stands beside their buttons', async () => {
  const cloud = await startCloudStandIn()
  onTestFinished(() => cloud.close())
  const { page } = await startStudio({ environment: { ...cloud.env, ...(await startKeychain()) } })
  const account = await signIn(page, cloud)
  await writeStoryboard(page)
  await prepareShots(page)
  const pay = async (price: Locator, order: () => Promise<void>) => {
    const credits = Number(await price.first().textContent())
    const balance = cloud.credits.balance(account.id)
    await order()
    await expect.poll(() => balance - cloud.credits.balance(account.id)).toBe(credits)
  }
  await pay(page.getByRole('dialog').getByTitle(/^Estimated/), async () => {
    await dialogButton(page, 'Try shot').first().click()
    await page.getByRole('dialog', { name: 'Aspect ratio' }).getByRole('button', { name: '9:16' }).click()
  })
  await expect.poll(() => readStatuses(page)).toContain('complete')
  expect((await readCanvas(page)).videos).toMatchObject([{ data: { renderedAspectRatioId: '9:16' } }])
  const guide = button(page, 'Generate guide')
  await pay(guide.locator('xpath=following::*[starts-with(@title, "Estimated")][1]'), async () => {
    await guide.click()
    await page
      .getByRole('alertdialog')
      .getByRole('button', { name: /^Generate guide · \d+ credits$/ })
      .click()
  })
})

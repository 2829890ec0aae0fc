import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright'
import { expect, onTestFinished, test } from 'vitest'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { asNode } from '#schema/canvas/node-data'
import { isStaleVideo } from '#schema/canvas/script-video-signature'
import { startCloudStandIn } from '../stand-ins/cloud'
import { readSampleStory } from '../stand-ins/sample-stories'
import { dropFiles } from './drop-files'
import { button } from './generation-steps'
import { startKeychain } from './keychain'
import { signIn } from './sign-in'
import { newUserDataFolder, startStudio } from './studio'

const WAITING = { timeout: 90_000 }

const dialogButton = (page: Page, name: string) => page.getByRole('dialog').getByRole('button', { name, exact: true })

async function readCanvas(page: Page) {
  const stored = await page.evaluate(async () => {
    const store = window.tovan!.localStore
    return store.getCanvasDocument((await store.listProjects()).find(({ activeWorldId }) => activeWorldId)!.id)
  })
  const { windows, groups } = stored as unknown as CanvasDocument
  const [script] = windows.flatMap((window) => asNode(window, 'script') ?? [])
  return { groups, script: script!, videos: windows.flatMap((window) => asNode(window, 'video-generation') ?? []) }
}

const readStatuses = async (page: Page) => (await readCanvas(page)).videos.map(({ data }) => data.generationError ?? data.status)

async function prepareStoryboard(page: Page) {
  const file = join(newUserDataFolder(), 'chapter.txt')
  writeFileSync(file, readSampleStory('zh').slice(0, 400))
  await button(page, 'New project').click()
  await button(page, 'Add a node').waitFor()
  await dropFiles(page, [file])
  await page.locator('[data-canvas-window]').click()
  await button(page, 'Write script').click()
  await page.getByRole('textbox', { name: /name/i }).press('Enter')
  await page.getByRole('button', { name: /^Noir Suspense/ }).click()
  await button(page, 'Use this style').click()
  await page.getByRole('tab', { name: /^Assets/ }).click(WAITING)
  await dialogButton(page, 'Generate all assets').click()
  await page.getByRole('tab', { name: /^Prompts/ }).click()
  await dialogButton(page, 'Compose all prompts').click()
  const prepared = { promptCompositionStatus: 'succeeded', assetPreparationStatus: 'succeeded' }
  await expect.poll(async () => (await readCanvas(page)).script.data, WAITING).toMatchObject(prepared)
  return (await readCanvas(page)).script
}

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

test('each shot gets one clip at the confirmed price, through undo, redo and a crash', { timeout: 400_000 }, async () => {
  const cloud = await startCloudStandIn()
  onTestFinished(() => cloud.close())
  const environment = { ...cloud.env, ...(await startKeychain()) }
  const studio = await startStudio({ environment })
  const account = await signIn(studio.page, cloud)
  const script = await prepareStoryboard(studio.page)
  const count = script.data.script!.shots.length
  const balance = cloud.credits.balance(account.id)
  const spent = () => balance - cloud.credits.balance(account.id)

  cloud.tasks.runningPolls = Infinity
  await dialogButton(studio.page, 'Generate videos').click()
  await studio.page.getByRole('checkbox', { name: `Deselect shot ${count}` }).click()
  const firstPrice = await confirmBatch(studio.page, count - 1)
  await expect.poll(spent, WAITING).toBeGreaterThan(0)
  await button(studio.page, 'Undo').click()
  await button(studio.page, 'Redo').click()
  await expect.poll(async () => (await readCanvas(studio.page)).groups.at(-1)?.windowIds).toHaveLength(count - 1)
  studio.process.kill('SIGKILL')
  await studio.quit()

  cloud.tasks.runningPolls = 0
  const { page } = await startStudio({ environment, userDataFolder: studio.userDataFolder })
  await page.getByText(script.title).first().click()
  await expect.poll(() => readStatuses(page), WAITING).toEqual(Array(count - 1).fill('complete'))
  expect(spent()).toBe(firstPrice)

  await page.locator('.script-card').click({ position: { x: 20, y: 20 } })
  await button(page, 'Generate videos').click()
  const secondPrice = await confirmBatch(page, count)
  await expect.poll(() => readStatuses(page), WAITING).toEqual(Array(count).fill('complete'))
  await button(page, 'Undo').click()
  await expect.poll(() => readStatuses(page)).toHaveLength(count - 1)
  await button(page, 'Redo').click()
  await expect.poll(() => readStatuses(page)).toEqual(Array(count).fill('complete'))

  const { videos, groups } = await readCanvas(page)
  expect(groups.map(({ windowIds }) => windowIds)).toContainEqual(videos.map(({ id }) => id))
  expect(videos.filter(({ data }) => isStaleVideo(data))).toEqual([])
  expect([spent(), cloud.ledger.of({ step: 'submit-video' }).length]).toEqual([firstPrice + secondPrice, count])
})

import { mkdtempSync, readdirSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright'
import { expect, onTestFinished, test } from 'vitest'
import { startStudio } from './studio'

const card = (page: Page, name: string) => page.getByRole('button', { name, exact: true })

async function choose(page: Page, name: string, item: string) {
  await card(page, name).click({ button: 'right', position: { x: 40, y: 100 } })
  await page.getByRole('menuitem', { name: item }).click()
}

const listProjects = (page: Page) => page.evaluate(() => window.tovan!.localStore.listProjects())
const toLibrary = (page: Page) => page.getByRole('button', { name: 'Home', exact: true }).click()

test('a first project is created, renamed and opened', async () => {
  const { page } = await startStudio()
  // Newcomers find a sample to look at.
  await page.getByRole('heading', { name: 'Projects 1' }).waitFor()
  await page.getByRole('button', { name: 'New project' }).click()
  await toLibrary(page)
  await choose(page, 'Untitled project 1', 'Rename')
  await page.keyboard.type('雨夜')
  await page.keyboard.press('Enter')
  await card(page, '雨夜').waitFor()
  const project = (await listProjects(page)).find(({ name }) => name === '雨夜')
  expect(project).toBeDefined()
  await card(page, '雨夜').click({ position: { x: 40, y: 100 } })
  await expect.poll(() => page.evaluate(() => window.tovan!.localStore.getActiveProjectId())).toBe(project?.id)
})

// Other systems bring their own dialogs.
test.runIf(process.platform === 'linux')('a project is exported, deleted and imported again', async () => {
  const exports = mkdtempSync(join(tmpdir(), 'tovan-exports-'))
  onTestFinished(() => rm(exports, { recursive: true, force: true }))
  const { page, chooseInDialogs } = await startStudio()
  chooseInDialogs(join(exports, 'Harbour.tovanproject'))
  await page.getByRole('heading', { name: 'Projects 1' }).waitFor()
  const [sample] = await listProjects(page)
  const { id, name } = sample!
  const canvas = await page.evaluate((projectId) => window.tovan!.localStore.getCanvasDocument(projectId), id)

  await choose(page, name, 'Export project')
  // The report has the focus, not the project behind it.
  await page.getByRole('alertdialog', { name: 'Project exported' }).waitFor()
  await page.keyboard.press('Enter')
  expect(readdirSync(exports)).toEqual(['Harbour.tovanproject'])

  await choose(page, name, 'Delete project')
  await page.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click()
  await page.getByRole('heading', { name: 'Projects 0' }).waitFor()
  await page.getByText('Sample project', { exact: true }).waitFor()

  await page.getByRole('button', { name: 'Import project' }).click()
  // Its World is still there.
  await page.getByRole('button', { name: 'Replace the World' }).click()
  await page.getByRole('alertdialog', { name: 'Project imported' }).getByRole('button').click()
  await card(page, name).waitFor()
  expect(await listProjects(page)).toMatchObject([{ id, name }])
  expect(await page.evaluate((projectId) => window.tovan!.localStore.getCanvasDocument(projectId), id)).toMatchObject({
    windows: canvas!.windows,
  })
})

test('a library of 3,000 projects is quick to use', async () => {
  const { page } = await startStudio()
  await page.evaluate(async () => {
    const time = (index: number) => new Date(Date.UTC(2020, 0, 1) + index * 60_000).toISOString()
    const projects = Array.from({ length: 3000 }, (_, index) => {
      const id = `film-${index}`
      return { id, name: `Film ${index}`, documentStorageKey: id, createdAt: time(index), updatedAt: time(index) }
    })
    await window.tovan!.localStore.importLegacyProjects(projects)
  })
  await page.getByRole('heading', { name: 'Projects 3001' }).waitFor()
  await page.getByRole('button', { name: 'View all' }).first().click()
  await card(page, 'Film 2999').waitFor()
  await page.getByRole('region', { name: 'Library' }).evaluate((library) => (library.scrollTop = library.scrollHeight))
  await card(page, 'Film 0').click({ modifiers: ['Control'], position: { x: 40, y: 100 } })
  await page.getByText('1 project selected').waitFor()
  expect(await page.locator('[data-marquee-item-id]').count()).toBeLessThan(60)
})

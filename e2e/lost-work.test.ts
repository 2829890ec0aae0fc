import type { Page } from 'playwright'
import { expect, onTestFinished, test } from 'vitest'
import type { CanvasDocument, CanvasWindow } from '../packages/schema/canvas/canvas-document'
import type { CompositionData } from '../packages/schema/canvas/composition/composition-record'
import { startStandIns } from '../stand-ins'
import { dropFiles } from './drop-files'
import { startKeychain } from './keychain'
import { readCanvas as readScriptCanvas, writeChapter, writeStoryboard } from './main-road'
import { answerSignIn, signIn } from './sign-in'
import { startStudio } from './studio'

const readCanvas = (page: Page) =>
  page.evaluate(async () => {
    const store = window.tovan!.localStore
    return (await store.getCanvasDocument((await store.getActiveProjectId())!)) as unknown as CanvasDocument
  })

/** The sample project with a film of its two videos. */
async function addFilm(page: Page) {
  await page.evaluate(async () => {
    const store = window.tovan!.localStore
    const [project] = await store.listProjects()
    const canvas = (await store.getCanvasDocument(project!.id)) as unknown as CanvasDocument
    const at = '2026-01-01T00:00:00.000Z'
    const place = { x: 700, y: 0, width: 360, height: 240, zIndex: 99 }
    const film: CanvasWindow = { id: 'film', type: 'composition', title: 'Film', ...place, data: {}, updatedAt: at }
    const videos = canvas.windows.filter(({ type }) => type === 'video-generation')
    const lines = videos.map(({ id }) => ({ id: `to-film-${id}`, fromWindowId: id, toWindowId: 'film', createdAt: at }))
    const document = { ...canvas, windows: [...canvas.windows, film], connections: [...canvas.connections, ...lines] }
    await store.saveCanvasDocument(project!.id, document)
  })
}

test('a cut film comes back step by step, and with each clip that is deleted and restored', async () => {
  const { page } = await startStudio()
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  await page.getByRole('heading', { name: 'Projects 1' }).waitFor()
  await addFilm(page)
  await page.getByRole('button', { name: /^Continue/ }).click()
  const readFilm = async () => (await readCanvas(page)).windows.find(({ id }) => id === 'film')!.data as CompositionData
  const readCut = async () =>
    (await readFilm()).clips?.map(({ id, sourceWindowId, trimStart, trimEnd }) => ({ id, sourceWindowId, trimStart, trimEnd }))
  const countClips = (count: number) => expect.poll(async () => (await readFilm()).clips?.length).toBe(count)
  const node = (id: string) => page.locator(`[data-canvas-window][data-node-id="${id}"]`)

  await node('film').click()
  await button('Open the cutting room').click()
  const timeline = page.getByRole('application', { name: 'Timeline' })
  for (const [index, seconds] of [1, 2].entries()) {
    await timeline.click({ position: { x: 76 + seconds * 48, y: 76 } })
    await page.keyboard.press('s')
    await page.getByText(`Clips: ${3 + index}`).waitFor()
  }
  await button('Close the cutting room').click()
  await countClips(4)
  const cut = await readCut()
  await page.keyboard.press('Control+z')
  await countClips(3)
  await page.keyboard.press('Control+Shift+z')
  await countClips(4)
  expect(await readCut()).toEqual(cut)

  // The deletion is undone after the recycle bin was emptied, and another is restored from there.
  const lamp = 'starter-lamp'
  async function deleteLamp() {
    // Below the notice of an earlier deletion.
    await node(lamp).click({ position: { x: 20, y: 100 } })
    await page.keyboard.press('Delete')
    await node(lamp).waitFor({ state: 'detached' })
    await expect.poll(async () => (await readCut())?.some(({ sourceWindowId }) => sourceWindowId === lamp)).toBe(false)
  }
  const listItems = () => page.evaluate(() => window.tovan!.localStore.listLocalRecycleBinItems())
  const { videoBlobHash } = (await readCanvas(page)).windows.find(({ id }) => id === lamp)!.data
  await deleteLamp()
  await expect.poll(listItems).toHaveLength(1)
  const [removed] = await listItems()
  await page.evaluate((id) => window.tovan!.localStore.removeLocalRecycleBinItems({ itemIds: [id], skipSystemTrash: true }), removed!.id)
  await page.keyboard.press('Control+z')
  await node(lamp).waitFor()
  await expect.poll(readCut).toEqual(cut)
  expect(await page.evaluate(async (hash) => (await fetch(`/tovan-asset/blob/${String(hash)}`)).ok, videoBlobHash)).toBe(true)

  await deleteLamp()
  await expect.poll(listItems).toHaveLength(1)
  const [item] = await listItems()
  await page.evaluate((id) => window.tovan!.localStore.restoreLocalRecycleBinItems([id]), item!.id)
  await node(lamp).waitFor()
  await page.keyboard.press('Escape')
  await button('Home').click()
  await page.getByRole('button', { name: /^Continue/ }).click()
  await expect.poll(readCut).toEqual(cut)
})

test('a storyboard that was corrected and then written again comes back with one undo, and the new one from the recycle bin', async () => {
  const standIns = await startStandIns()
  onTestFinished(standIns.close)
  const { page } = await startStudio({ environment: standIns.env })
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  await writeStoryboard(page)
  await page.getByRole('tab', { name: /^Prompts/ }).click()
  const cell = page.locator('.shot-cell').filter({ hasText: /.{8}/ }).first()
  await cell.click()
  await page.locator('.shot-cell-editor:focus-within').waitFor()
  await page.keyboard.type(' By my own hand.')
  await page.keyboard.press('Control+Enter')
  await page.getByRole('table').getByText('By my own hand.').waitFor()
  await button('Close').last().click()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  const readScript = async () => JSON.stringify((await readScriptCanvas(page)).script.data.script?.shots)
  await expect.poll(readScript).toContain('By my own hand.')

  await page.locator('.script-card').click({ position: { x: 20, y: 20 } })
  await page.getByRole('region', { name: 'Generation panel' }).getByRole('button', { name: 'Write again' }).click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Write again' }).click()
  await page.getByText('The storyboard is ready.').waitFor()
  await expect.poll(readScript).not.toContain('By my own hand.')
  await button('Close').last().click()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  const written = await readScript()
  await page.keyboard.press('Control+z')
  await expect.poll(readScript).toContain('By my own hand.')
  await button('Add a node').click()
  await page.getByRole('dialog').getByRole('button', { name: 'Image' }).first().click()
  await expect.poll(() => button('Redo').isDisabled()).toBe(true)
  const listItems = () => page.evaluate(() => window.tovan!.localStore.listLocalRecycleBinItems())
  await expect.poll(listItems).toMatchObject([{ nodeType: 'script' }])
  const [item] = await listItems()
  await page.evaluate((id) => window.tovan!.localStore.restoreLocalRecycleBinItems([id]), item!.id)
  await expect.poll(async () => JSON.parse(await readScript())).toEqual(JSON.parse(written))
})

test('after signing in a new project can use a World from before', async () => {
  const standIns = await startStandIns()
  onTestFinished(standIns.close)
  const { page } = await startStudio({ environment: { ...standIns.env, ...standIns.cloud.env, ...(await startKeychain()) } })
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  await page.getByRole('heading', { name: 'Projects 1' }).waitFor()
  const [before] = await page.evaluate(() => window.tovan!.localStore.listWorlds())
  await signIn(page, standIns.cloud)
  await button('New project').click()
  await button('Add a node').waitFor()
  await dropFiles(page, [writeChapter()])
  await page.locator('[data-canvas-window]').click()
  await page.getByRole('button', { name: /^Write script/ }).click()
  await page.getByRole('dialog').getByRole('button', { name: before!.name, exact: true }).click()
  await page.getByRole('dialog').getByRole('button', { name: /^Use/ }).click()
  const readWorld = () =>
    page.evaluate(async () => {
      const store = window.tovan!.localStore
      const activeId = await store.getActiveProjectId()
      const project = (await store.listProjects()).find(({ id }) => id === activeId)
      const world = project?.activeWorldId ? await store.getWorld(project.activeWorldId) : null
      return { name: world?.world.name, isOfProject: world?.world.workspaceId === project?.workspaceId, id: world?.world.id }
    })
  await expect.poll(readWorld).toMatchObject({ name: before!.name, isOfProject: true })
  expect((await readWorld()).id).not.toBe(before!.id)
})

test('what is typed in the editor of a World is still there after signing in from it', async () => {
  const standIns = await startStandIns()
  onTestFinished(standIns.close)
  const { page } = await startStudio({ environment: { ...standIns.env, ...standIns.cloud.env, ...(await startKeychain()) } })
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  await page.evaluate(() => window.tovan!.localStore.createWorld({ name: 'Harbour' }))
  await button('Harbour').click({ position: { x: 60, y: 40 } })
  await button('New').first().click()
  const editor = page.locator('[data-slot=drawer-content]')
  const field = (index: number) => editor.getByRole('textbox').nth(index)
  await field(0).fill('Ann')
  await field(1).fill('A yellow raincoat')
  await editor.getByLabel('Generation mode').click()
  await page.getByRole('option', { name: 'Cloud' }).click()
  await answerSignIn(page, standIns.cloud)
  await expect.poll(() => field(1).inputValue()).toBe('A yellow raincoat')
})

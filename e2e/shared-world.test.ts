import type { Page } from 'playwright'
import { expect, onTestFinished, test } from 'vitest'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { createSampleDocument, createSampleWindow } from '#schema/canvas/sample-canvas'
import { createSampleAsset } from '#schema/scripts/assets/sample-assets'
import { createLighthouseScript } from '#schema/scripts/sample-scripts'
import { startStandIns } from '../stand-ins'
import { button } from './generation-steps'
import { startKeychain } from './keychain'
import { startStudio } from './studio'

const NAMES = ['Mara', 'Joel', 'Iris', 'Otto', 'Nell', 'Hugh']

function createCanvas() {
  const lighthouse = createLighthouseScript()
  const script = {
    ...lighthouse,
    shots: lighthouse.shots.map((shot) => ({ ...shot, requiredAssetNames: NAMES })),
    characters: NAMES.map((name) => createSampleAsset({ id: name, name, visualDescription: `${name} in a yellow oilskin` })),
    scenes: [],
    props: [],
  }
  const place = { x: 700, y: 140, width: 569, height: 400 }
  return createSampleDocument([createSampleWindow({ id: 'script', type: 'script', ...place, data: { status: 'succeeded', script } })])
}

async function openAssets(page: Page, film: string) {
  const dialog = page.getByRole('dialog')
  if (await dialog.isVisible()) await button(page, 'Close').last().click()
  if (await button(page, 'Home').isVisible()) await button(page, 'Home').click()
  await page.getByText(film).first().click()
  await button(page, 'Open storyboard').click()
  await dialog.getByRole('tab', { name: /Assets/ }).click()
}

test.each([
  { after: 'a restart', isKilled: true },
  { after: 'a change of film', isKilled: false },
])(
  'of a World that two films share each picture is bought once, and comes whichever film is open, also after $after',
  async ({ isKilled }) => {
    const { env, ledger, media, close } = await startStandIns()
    onTestFinished(close)
    const environment = { ...env, ...(await startKeychain()) }
    const studio = await startStudio({ environment })
    const worldId = await studio.page.evaluate(async (canvas) => {
      const store = window.tovan!.localStore
      const world = await store.createWorld({ name: 'Harbour' })
      for (const name of ['First film', 'Second film']) {
        const project = await store.createProject(name)
        await store.setProjectActiveWorldId(project.id, world.id)
        await store.saveCanvasDocument(project.id, canvas)
      }
      return world.id
    }, createCanvas())
    let accept = () => {}
    let finish = () => {}
    const accepted = new Promise<void>((resolve) => (accept = resolve))
    const finished = new Promise<void>((resolve) => (finish = resolve))
    // The first film is left before it learns that its orders are taken.
    media.kie.faults.at('submit', { kind: 'delay', until: accepted }, { times: 4 })
    media.kie.faults.at('poll', { kind: 'stall', until: finished }, { times: 1000 })
    await openAssets(studio.page, 'First film')
    await button(studio.page, 'Generate all assets').click()
    await expect.poll(() => ledger.charges).toHaveLength(4)
    await openAssets(studio.page, 'Second film')
    await expect.poll(() => studio.page.getByRole('dialog').getByText('Generating image').count()).toBe(4)
    accept()
    // Of an order that is killed before it is answered, nobody could tell whether it was taken.
    await expect.poll(() => media.kie.requests.filter(({ step }) => step === 'poll').length).toBeGreaterThanOrEqual(4)
    if (isKilled) {
      studio.process.kill('SIGKILL')
      await studio.quit()
    }
    media.kie.faults.clear()
    finish()
    const { page } = isKilled ? await startStudio({ environment, userDataFolder: studio.userDataFolder }) : studio
    const countPictures = () => page.evaluate(async (id) => (await window.tovan!.localStore.getWorld(id))!.characterAssets.length, worldId)
    await expect.poll(countPictures).toBe(4)
    await openAssets(page, 'Second film')
    await button(page, 'Generate all assets').click()
    await expect.poll(countPictures).toBe(6)

    await openAssets(page, 'First film')
    const readFilms = () =>
      page.evaluate(async () => {
        const store = window.tovan!.localStore
        const documents = (await store.listProjects()).map(async ({ id }) => (await store.getCanvasDocument(id)) as CanvasDocument)
        return (await Promise.all(documents)).map(({ windows }) => ({
          preparation: windows[0]!.data.assetPreparationStatus,
          runs: windows.flatMap(({ data }) => (data.imageGeneration as { status: string } | undefined)?.status ?? []),
        }))
      })
    const done = (runs: number) => ({ preparation: 'succeeded', runs: Array(runs).fill('complete') })
    await expect.poll(readFilms).toEqual(expect.arrayContaining([done(6)]))
    expect(ledger.charges).toHaveLength(6)
  },
)

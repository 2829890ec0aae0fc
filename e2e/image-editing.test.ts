/*
 * Edits one photo in several ways and checks after each step the stored node, its number of
 * versions and the charges. The helpers read nodes from the store, open an edit from the menu and
 * drag with the mouse over an element. Each edit builds on the result of the one before, so the
 * sizes and version counts follow from the order of the steps.
 */
import { join } from 'node:path'
import type { Locator, Page } from 'playwright'
import sharp from 'sharp'
import { expect, onTestFinished, test } from 'vitest'
import { startStandIns } from '../stand-ins'
import { dropFiles } from './drop-files'
import { button } from './generation-steps'
import { startKeychain } from './keychain'
import { newUserDataFolder, startStudio } from './studio'

/** The data of the stored nodes, each with the number of its versions. */
const readNodes = (page: Page) =>
  page.evaluate(async () => {
    const { localStore } = window.tovan!
    for (const { id } of await localStore.listProjects()) {
      const windows = (await localStore.getCanvasDocument(id))?.windows as { id: string; data: Record<string, unknown> }[] | undefined
      // Projects without a picture are passed over; the first one that has a picture is answered
      // with all its nodes.
      if (!windows?.some(({ data }) => data.imageBlobHash)) continue
      const countVersions = async (windowId: string) => (await localStore.listCanvasMediaVersions(id, windowId)).length
      return Promise.all(windows.map(async (node): Promise<typeof node.data> => ({ ...node.data, versions: await countVersions(node.id) })))
    }
    return []
  })

async function openEdit(page: Page, name: string) {
  await button(page, 'Choose an edit').hover()
  await page.getByRole('menuitem', { name }).click()
  return page.getByRole('dialog', { name })
}

/** From one point of the element to another, given as shares of its size. */
async function drag(page: Page, element: Locator, from: [number, number], to: [number, number]) {
  // Hovering scrolls the element into view first, as the mouse works with positions in the window.
  // For a box of 600 × 400 at (100, 50), the share [0.3, 0.3] is the point (280, 170).
  await element.hover()
  const { x, y, width, height } = (await element.boundingBox())!
  await page.mouse.move(x + from[0] * width, y + from[1] * height)
  await page.mouse.down()
  // Several moves on the way, so the element sees a stroke and not a single jump.
  await page.mouse.move(x + to[0] * width, y + to[1] * height, { steps: 5 })
  await page.mouse.up()
}

test('a photo is repainted, cropped and extended in place, each order is paid once, and the original comes back', async () => {
  const photo = join(newUserDataFolder(), 'quay.jpg')
  const noise = { type: 'gaussian', mean: 128, sigma: 60 } as const
  // Lying on its side, with a tag that turns it to 1200 × 800.
  await sharp({ create: { width: 800, height: 1200, channels: 3, background: 'black', noise } })
    .withMetadata({ orientation: 6 })
    .toFile(photo)
  const { env, ledger, close } = await startStandIns()
  onTestFinished(close)
  const { page } = await startStudio({ environment: { ...env, ...(await startKeychain()) } })
  // An array has to match in length too, so an edit that put its result into a new node would fail
  // here.
  const expectNodes = (...nodes: object[]) => expect.poll(() => readNodes(page)).toMatchObject(nodes)
  await button(page, 'New project').click()
  await page.getByText('Start with a story').waitFor()
  await dropFiles(page, [photo])
  await expectNodes({ imageBlobHash: expect.any(String) })
  const [original] = await readNodes(page)
  // Counted from what the import left, so the test doesn't depend on that number.
  const versions = Number(original?.versions)
  await page.locator('[data-canvas-window]').first().click()

  const repaint = await openEdit(page, 'Repaint')
  await repaint.getByRole('textbox').fill('a red umbrella')
  await drag(page, repaint.getByLabel('Area to paint on'), [0.3, 0.3], [0.6, 0.6])
  // The node is expected to be there afterwards, so the key must not reach the canvas behind the
  // dialog.
  await page.keyboard.press('Delete')
  await button(page, 'Repaint area').dblclick()
  // The instruction for the repaint doesn't become the prompt of the node.
  await expectNodes({ status: 'complete', prompt: '', imageWidth: 1200, versions: versions + 1 })
  expect(ledger.charges).toHaveLength(1)

  const crop = await openEdit(page, 'Crop')
  await crop.getByText('1200 × 800 px').waitFor()
  await crop.getByRole('combobox', { name: 'Aspect ratio' }).click()
  await page.getByRole('option', { name: '1:1' }).click()
  await button(page, 'Crop image').click()
  // The largest square in 1200 × 800 is 800 × 800.
  await expectNodes({ imageWidth: 800, imageHeight: 800, versions: versions + 2 })
  // Cropping adds a version but no charge.
  expect(ledger.charges).toHaveLength(1)

  await openEdit(page, 'Extend')
  await button(page, 'Extend image').dblclick()
  // The height stays and the width grows to 16:9: 800 × 16 / 9 is 1422 when rounded.
  await expectNodes({ status: 'complete', imageWidth: 1422, imageHeight: 800, versions: versions + 3 })
  expect(ledger.charges).toHaveLength(2)

  await button(page, 'History').click()
  // Counted from 0, so this is the fourth button. The hash below proves that it is the original.
  await page.getByRole('dialog', { name: 'History' }).getByRole('button').nth(3).click()
  // Going back picks an existing version, so their number stays the same.
  await expectNodes({ imageBlobHash: original?.imageBlobHash, versions: versions + 3 })
  expect((await readNodes(page))[0]).not.toHaveProperty('imageEditDerivation')
})

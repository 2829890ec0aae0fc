/*
 * Works on one canvas of forty files through mouse and keyboard while a second writer adds notes
 * through the store, then kills the program in the middle of a drag. Each step is checked against
 * the stored document and not against the screen, with retries, because saving lags behind the
 * input. Later steps build on the selection, focus and pointer position that earlier ones leave,
 * so their order matters. At the end the canvas read after the restart must have the content noted
 * before the drag.
 */
import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import type { Locator, Page } from 'playwright'
import sharp from 'sharp'
import { expect, test, vi } from 'vitest'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { findFfmpeg } from '../main/platform/programs'
import { dropFiles } from './drop-files'
import { newUserDataFolder, startStudio } from './studio'

/**
 * The two Chinese characters have no key on a US keyboard, so Playwright enters them as text
 * without key presses.
 */
const SENTENCE = 'The rain had not stopped for three days, and 林月 counted the windows that were still lit.'

/** Forty files: pictures, and the same clip and sound under several names. */
async function shootFilm(): Promise<string[]> {
  const folder = newUserDataFolder()
  const make = (name: string, ...source: string[]) => {
    const path = join(folder, name)
    execFileSync(findFfmpeg(), ['-loglevel', 'error', ...source, path])
    return path
  }
  // Red rises by 7 from 0 to 7 × 35 = 245, so it stays within a byte and no two pictures are
  // alike.
  const pictures = Array.from({ length: 36 }, async (_, index) => {
    const path = join(folder, `shot-${index + 1}.png`)
    await sharp({ create: { width: 320, height: 180, channels: 3, background: { r: 7 * index, g: 120, b: 160 } } }).toFile(path)
    return path
  })
  const clips = ['lamp.mp4', 'street.mp4'].map((name) => make(name, '-f', 'lavfi', '-i', 'testsrc=d=1', '-pix_fmt', 'yuv420p'))
  const sounds = ['rain.mp3', 'steps.wav'].map((name) => make(name, '-f', 'lavfi', '-i', 'sine=d=1'))
  // 36 pictures, 2 clips and 2 sounds make the forty.
  return [...(await Promise.all(pictures)), ...clips, ...sounds]
}

const readCanvas = (page: Page) =>
  page.evaluate(async () => {
    const { getActiveProjectId, getCanvasDocument } = window.tovan!.localStore
    return (await getCanvasDocument((await getActiveProjectId())!)) as unknown as CanvasDocument
  })

const waitForCanvas = (page: Page, expected: object) => vi.waitFor(async () => expect(await readCanvas(page)).toMatchObject(expected))
const nodeCalled = (page: Page, title: string) =>
  page.locator('[data-canvas-window]').filter({ has: page.getByText(title, { exact: true }) })

/**
 * Adds the right edge and the middle height: a box at x 100, y 50 of 320 × 180 gets `right` 420
 * and `middle` 140. An element that isn't visible has no box, hence the error.
 */
async function boxOf(locator: Locator) {
  const box = await locator.boundingBox()
  if (!box) throw new Error('It is not on the screen.')
  return { ...box, right: box.x + box.width, middle: box.y + box.height / 2 }
}

/** As an agent does who works on the same canvas: each note is written on top of what is stored by then. */
const addNotes = (page: Page, count: number) =>
  page.evaluate(async (total) => {
    const { getActiveProjectId, getCanvasDocumentSnapshot, saveCanvasDocumentIfRevision } = window.tovan!.localStore
    const projectId = (await getActiveProjectId())!
    // The header has no step because `number` rises only after a save that went through. If
    // someone else has saved in between, the revision is stale, and the same note is tried again
    // on a fresh snapshot.
    for (let number = 1; number <= total; ) {
      const { document, revision } = (await getCanvasDocumentSnapshot(projectId))!
      // Notes are 320 wide and start 400 apart, which leaves gaps of 80: the first spans 400 to
      // 720, the second starts at 800.
      const place = { x: 400 * number, y: -600, width: 320, height: 320, zIndex: 1 }
      const updatedAt = new Date().toISOString()
      const note = { ...place, id: `note-${number}`, type: 'text-editor', title: `Note ${number}`, data: { text: 'Rain' }, updatedAt }
      const next = { ...document, windows: [...(document.windows as object[]), note], updatedAt }
      if ((await saveCanvasDocumentIfRevision(projectId, next, revision)).saved) number++
    }
  }, count)

test('a canvas of forty files, worked on by two, survives a crash in the middle of a drag', async () => {
  const files = await shootFilm()
  const studio = await startStudio()
  const { page, userDataFolder } = studio
  await page.getByRole('button', { name: 'New project' }).click()
  await page.getByText('Start with a story').waitFor()

  await dropFiles(page, files)
  await vi.waitFor(async () => expect((await readCanvas(page)).windows).toHaveLength(40))
  // What has just arrived is selected.
  await page.keyboard.press('Control+g')
  await waitForCanvas(page, { groups: [{ windowIds: { length: 40 } }] })
  await page.keyboard.press('Escape')

  await page.getByRole('button', { name: 'Add a node' }).click()
  await page.getByRole('dialog', { name: 'Add a node' }).getByText('Text', { exact: true }).click()
  const field = page.getByRole('textbox', { name: 'Write your story or a note' })
  // Keys pressed before the field has the focus would go to the canvas instead.
  await vi.waitFor(async () => expect(await field.evaluate((element) => element === document.activeElement)).toBe(true))
  // The pauses between the keys stretch the typing out, so that saves of both writers can fall
  // between each other.
  await Promise.all([addNotes(page, 5), page.keyboard.type(SENTENCE, { delay: 10 })])
  await page.keyboard.press('Escape')
  const textsOf = ({ windows }: CanvasDocument) =>
    windows.flatMap(({ type, data }) => (type === 'text-editor' ? [String(data.text)] : [])).sort()
  // `textsOf` sorts, and "Rain" comes before "The rain", so new copies of the sentence belong at
  // the end.
  const texts = [...Array.from({ length: 5 }, () => 'Rain'), SENTENCE]
  await vi.waitFor(async () => expect(textsOf(await readCanvas(page))).toEqual(texts))

  // The node is still selected, but no longer its text.
  await page.keyboard.press('Control+c')
  await page.keyboard.press('Control+v')
  await vi.waitFor(async () => expect(textsOf(await readCanvas(page))).toEqual([...texts, SENTENCE]))
  await page.keyboard.press('Delete')
  await vi.waitFor(async () => expect(textsOf(await readCanvas(page))).toEqual(texts))

  await page.keyboard.press('Control+0')
  const [first, second] = [nodeCalled(page, 'shot-11.png'), nodeCalled(page, 'shot-12.png')]
  // Not before the canvas has come to rest.
  await first.hover()
  // Measured only now, since `hover` waits until the node has stopped moving; boxes taken earlier
  // could be out of date.
  const [left, right] = [await boxOf(first), await boxOf(second)]
  // The port comes to the side that the pointer is near.
  await page.mouse.move(left.right - 5, left.middle, { steps: 4 })
  await first.getByRole('button', { name: 'Connect from this node' }).hover()
  await page.mouse.down()
  await second.hover()
  await page.mouse.up()
  await waitForCanvas(page, { connections: { length: 1 } })
  // Neighbours are so near that the line runs through the zones in which their ports come towards the pointer.
  const between = (left.right + right.x) / 2
  await page.mouse.move(between, left.y)
  await page.mouse.move(between, left.middle, { steps: 20 })
  await page.getByRole('button', { name: 'Delete connection' }).click()
  await waitForCanvas(page, { connections: { length: 0 } })
  await page.keyboard.press('Control+z')
  await waitForCanvas(page, { connections: { length: 1 } })

  // Taken before the drag. Whether the kill loses the half-finished move doesn't matter, as
  // `contentOf` leaves positions out.
  const before = await readCanvas(page)
  const sound = await boxOf(nodeCalled(page, 'rain.mp3'))
  await page.mouse.move(sound.x + 12, sound.y + 12)
  await page.mouse.down()
  // The button is never released, so the program dies with the drag still open.
  await page.mouse.move(sound.x + 80, sound.y + 60, { steps: 8 })
  // Listening begins before the kill, so the end can't be missed.
  const ended = new Promise((resolve) => studio.process.on('close', resolve))
  studio.process.kill('SIGKILL')
  await ended

  const { page: again } = await startStudio({ userDataFolder })
  // A visible picture shows that the media came back as well, not just the document.
  await nodeCalled(again, 'shot-1.png').locator('img').waitFor()
  const contentOf = ({ windows, connections, groups }: CanvasDocument) => ({
    // Sizes and posters of media are added whenever they have loaded.
    nodes: windows.map(({ id, title, data: { text, imageBlobHash } }) => ({ id, title, text, imageBlobHash })),
    connections,
    members: groups.map(({ windowIds }) => windowIds),
  })
  expect(contentOf(await readCanvas(again))).toEqual(contentOf(before))
})

/*
 * Builds a small scene on the director stage, films it, captures it and follows the results to the
 * canvas. What the buttons did is checked in the stored documents, read through the page, and the
 * preview is probed as a real file at the end. The steps depend on each other: the first capture
 * has to come before the panorama to be out of date, and the undo has to come after the second one
 * was sent.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { probeVideoFrameMetadata } from '../main/media/probe-media'
import { makeMedia } from '../main/media/test-media'
import { clickForNotice } from './generation-steps'
import { newUserDataFolder, startStudio } from './studio'

/**
 * The nodes of all projects in one list. A project without a stored document adds none.
 */
const readNodes = (page: Page) =>
  page.evaluate(async () => {
    const { localStore } = window.tovan!
    const documents = await Promise.all((await localStore.listProjects()).map(({ id }) => localStore.getCanvasDocument(id)))
    return documents.flatMap((document) => (document?.windows ?? []) as CanvasWindow[])
  })

test('a stage is set and filmed, and its picture and preview video reach the canvas', async () => {
  const { page } = await startStudio()
  // Without a graphics card, every pixel of the stage takes its time.
  await page.setViewportSize({ width: 1100, height: 620 })
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  await button('New project').click()
  await button('Add a node').click()
  await page.getByRole('dialog').getByRole('button', { name: 'Director stage' }).click()
  await button('Open the stage').click()
  await button('Add actor').click()
  await page.getByRole('menuitem', { name: 'Girl' }).click()
  await button('Add camera from view').click()
  await button('Timeline').click()
  // One second of timeline is what the 24 frames at the end are measured against.
  await page.getByLabel('Seconds').fill('1')
  await page.keyboard.press('Enter')
  await button('Push in').click()
  await button('Record preview').click()
  await page.getByText('The preview is on the canvas.').waitFor()

  // A capture from before the panorama is refused.
  await button('Capture').click()
  await page.getByRole('img', { name: 'Camera 1' }).waitFor()
  await button('Scene').click()
  // Waiting starts before the click, or the event could pass before anyone listens.
  const choosing = page.waitForEvent('filechooser')
  await button('Upload a panorama').click()
  await (await choosing).setFiles(makeMedia('street.png', '-f', 'lavfi', '-i', 'testsrc=s=1024x512', '-frames:v', '1'))
  await page.getByRole('slider', { name: 'Panorama radius' }).waitFor()
  // Goes back to the camera whose picture was taken without the panorama, and sending that one has
  // to fail.
  await page.getByRole('navigation').getByRole('button', { name: 'Camera 1' }).click()
  await clickForNotice(button('Send to the canvas'), 'That could not be saved')
  await button('Capture').click()
  // Waits until a button with exactly this text can be pressed, so the new picture isn't sent too
  // early.
  await page.locator('button:enabled', { hasText: /^Capture$/ }).waitFor()
  await button('Send to the canvas').click()
  await page.getByText('The capture is on the canvas.').waitFor()
  // Undo takes back what was done on the stage last, and no picture that has been sent to the canvas since.
  const readStage = async () => (await readNodes(page)).find(({ type }) => type === 'director-stage')?.data.stage
  // Makes sure that the panorama was stored at all. Otherwise the undo below would pass without
  // doing anything.
  expect(await readStage()).toHaveProperty('panorama')
  const undo = async () => {
    await page.keyboard.press('Control+z')
    return readStage()
  }
  // Each round of the poll presses undo once more and then reads the stored stage, so it may take
  // several steps back. The second between rounds leaves time for saving.
  await expect.poll(undo, { interval: 1000 }).not.toHaveProperty('panorama')
  await button('Close the stage').click()

  await expect
    .poll(async () => (await readNodes(page)).map(({ title }) => title))
    .toEqual(expect.arrayContaining(['Camera 1', 'Camera 1 preview']))
  const video = (await readNodes(page)).find(({ title }) => title === 'Camera 1 preview')!
  // The address is relative, so the page has to fetch it. The bytes cross over as plain numbers
  // and become a buffer again below.
  const bytes = await page.evaluate(
    async (blobHash) => [...new Uint8Array(await (await fetch(`/tovan-asset/blob/${blobHash}`)).arrayBuffer())],
    video.data.videoBlobHash as string,
  )
  const file = join(newUserDataFolder(), 'preview.mp4')
  writeFileSync(file, Buffer.from(bytes))
  // One second with 24 frames, as set on the timeline.
  expect(await probeVideoFrameMetadata(file)).toMatchObject({ width: 1280, height: 720, durationSeconds: 1, frameCount: 24 })
})

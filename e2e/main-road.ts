import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright'
import { expect } from 'vitest'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { asNode } from '#schema/canvas/node-data'
import { readSampleStory } from '../stand-ins/sample-stories'
import { dropFiles } from './drop-files'
import { button } from './generation-steps'
import { newUserDataFolder } from './studio'

export const dialogButton = (page: Page, name: string) => page.getByRole('dialog').getByRole('button', { name, exact: true })

/** What is stored of the one project that has a World. */
export async function readCanvas(page: Page) {
  const stored = await page.evaluate(async () => {
    const store = window.tovan!.localStore
    return store.getCanvasDocument((await store.listProjects()).find(({ activeWorldId }) => activeWorldId)!.id)
  })
  const document = stored as unknown as CanvasDocument
  const { windows, groups } = document
  const [script] = windows.flatMap((window) => asNode(window, 'script') ?? [])
  return { document, groups, script: script!, videos: windows.flatMap((window) => asNode(window, 'video-generation') ?? []) }
}

export const readStatuses = async (page: Page) => (await readCanvas(page)).videos.map(({ data }) => data.generationError ?? data.status)

/** The beginning of one, of which every journey to a film makes its own. */
export const readChapter = () => readSampleStory('zh').slice(0, 400)

/** The file to drop on a canvas. */
export function writeChapter(): string {
  const file = join(newUserDataFolder(), 'chapter.txt')
  writeFileSync(file, readChapter())
  return file
}

/** From the home page to the open storyboard of the chapter, in a new World. */
export async function writeStoryboard(page: Page) {
  // Without a graphics card, the lights that run along a script's connections take a whole processor.
  await page.emulateMedia({ reducedMotion: 'reduce' })
  await button(page, 'New project').click()
  await button(page, 'Add a node').waitFor()
  await dropFiles(page, [writeChapter()])
  await page.locator('[data-canvas-window]').click()
  await page.getByRole('button', { name: /^Write script/ }).click()
  await page.getByRole('textbox', { name: /name/i }).press('Enter')
  await page.getByRole('button', { name: /^Noir Suspense/ }).click()
  await button(page, 'Use this style').click()
  await page.getByRole('tab', { name: /^Assets/ }).waitFor()
}

/** The pictures of the assets and the prompts of the shots. Answers the script's node. */
export async function prepareShots(page: Page) {
  await page.getByRole('tab', { name: /^Assets/ }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Generate all assets' }).click()
  await page.getByRole('tab', { name: /^Prompts/ }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Compose all prompts' }).click()
  const prepared = { promptCompositionStatus: 'succeeded', assetPreparationStatus: 'succeeded' }
  await expect.poll(async () => (await readCanvas(page)).script.data).toMatchObject(prepared)
  return (await readCanvas(page)).script
}

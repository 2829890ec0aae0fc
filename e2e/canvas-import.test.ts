/*
 * Drops a mixed lot of files from disk on a new canvas and checks which become nodes, before and
 * after a restart. The files are made for the test in a folder of their own: proper pictures, a
 * clip, a sound and a text, beside three that can't be imported. Nodes are compared by name and in
 * order, and the stored document is searched for the type of a derived picture.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright'
import sharp from 'sharp'
import { expect, test, vi } from 'vitest'
import { findFfmpeg } from '../main/platform/programs'
import { dropFiles } from './drop-files'
import { newUserDataFolder, startStudio } from './studio'

/** What a user may have on the desktop, with files that aren't what they seem. */
async function fillDesktop(): Promise<string[]> {
  const folder = newUserDataFolder()
  const path = (name: string) => join(folder, name)
  const make = (name: string, ...source: string[]) => execFileSync(findFfmpeg(), ['-loglevel', 'error', ...source, path(name)])
  const picture = (width: number, height: number) => sharp({ create: { width, height, channels: 3, background: 'teal' } })
  const noise = { type: 'gaussian', mean: 128, sigma: 8 } as const
  await sharp({ create: { width: 1200, height: 800, channels: 3, background: 'teal', noise } }).toFile(path('sea.png'))
  // 200 megapixels, in the quickest way.
  await picture(20_000, 10_000).png({ compressionLevel: 1, palette: false }).toFile(path('map.png'))
  make('clip.mp4', '-f', 'lavfi', '-i', 'testsrc=d=1', '-pix_fmt', 'yuv420p')
  make('rain.mp3', '-f', 'lavfi', '-i', 'sine=d=1')
  writeFileSync(path('story.txt'), 'The rain had not stopped for three days.')
  // The three that must fail: text under a picture's name, a clip of zero bytes and, below, a
  // folder named like a film.
  writeFileSync(path('text.png'), 'no picture')
  writeFileSync(path('empty.mp4'), '')
  mkdirSync(path('films.mov'))
  return ['sea.png', 'map.png', 'text.png', 'clip.mp4', 'empty.mp4', 'rain.mp3', 'films.mov', 'story.txt'].map(path)
}

const listNodes = (page: Page) => page.locator('.library-entity-open').evaluateAll((nodes) => nodes.map((node) => node.ariaLabel))

test('files of the desktop become nodes, and are there again after a restart', async () => {
  const files = await fillDesktop()
  const studio = await startStudio()
  const { page, userDataFolder } = studio
  await page.getByRole('button', { name: 'New project' }).click()
  await page.getByText('Start with a story').waitFor()
  await dropFiles(page, files)
  // Eight paths are dropped but the notice counts seven, so one of the five that do become nodes
  // is left out of its sum.
  await page.getByText('3 of 7 files could not be imported.').waitFor()
  await page.getByRole('radio', { name: 'Folder' }).click()
  // The order counts too: `story.txt` stands first although it was dropped last.
  const names = ['story.txt', 'sea.png', 'map.png', 'clip.mp4', 'rain.mp3']
  await vi.waitFor(async () => expect(await listNodes(page)).toEqual(names))
  const readTypes = () =>
    page.evaluate(async () => {
      const store = window.tovan!.localStore
      return JSON.stringify(await store.getCanvasDocument((await store.getActiveProjectId())!)).match(/image\/\w+/g)
    })
  // No dropped file is a WebP, so this type must come from a picture made out of them. Until an
  // image type is stored `match` gives null, and the poll tries again.
  await expect.poll(readTypes).toContain('image/webp')
  await studio.quit()
  const { page: again } = await startStudio({ userDataFolder })
  await vi.waitFor(async () => expect(await listNodes(again)).toEqual(names))
})

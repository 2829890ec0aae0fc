import { execFileSync } from 'node:child_process'
import { statSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { findFfmpeg } from '../main/platform/programs'
import { dropFiles } from './drop-files'
import { newUserDataFolder, startStudio } from './studio'

// The browser reads a small file at once. Only one of several megabytes is read in ranges, as all that users have.
test('a video of ordinary size plays, and goes on after a jump', async () => {
  const clip = join(newUserDataFolder(), 'clip.mp4')
  const source = ['-f', 'lavfi', '-i', 'testsrc=s=640x360:d=20,noise=alls=30:allf=t']
  execFileSync(findFfmpeg(), ['-loglevel', 'error', ...source, '-preset', 'ultrafast', '-pix_fmt', 'yuv420p', '-b:v', '4M', clip])
  expect(statSync(clip).size).toBeGreaterThan(5_000_000)
  const { page } = await startStudio()
  await page.getByRole('button', { name: 'New project' }).click()
  await page.getByText('Start with a story').waitFor()
  await dropFiles(page, [clip])
  await page.getByRole('button', { name: 'Play', exact: true }).first().click()

  const video = page.locator('video')
  const playsBeyond = (seconds: number) =>
    vi.waitFor(async () => {
      const { error, currentTime } = await video.evaluate((element: HTMLVideoElement) => ({
        error: element.error?.code,
        currentTime: element.currentTime,
      }))
      expect(error).toBeUndefined()
      expect(currentTime).toBeGreaterThan(seconds)
    })
  await playsBeyond(0.2)
  await video.evaluate((element: HTMLVideoElement) => void (element.currentTime = 12))
  await playsBeyond(12.2)
})

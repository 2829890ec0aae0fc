/*
 * Checks what readAppInfo and the folder functions answer on Linux, where they follow
 * XDG_CONFIG_HOME. Each test points that variable at a fresh temporary folder, which takes effect
 * because the code reads it on every call. The first test uses the same folder as the program's
 * root.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { downloadsFolder, expandHomePath, readAppInfo } from './index'

let folder: string

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'app-info-'))
  vi.stubEnv('XDG_CONFIG_HOME', folder)
})

afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true, force: true })
})

test.runIf(process.platform === 'linux')('the user data lies in a folder with the name of the program, unless another is chosen', () => {
  writeFileSync(join(folder, 'package.json'), JSON.stringify({ productName: 'Studio', version: '1.2.3' }))
  const info = readAppInfo({ rootFolder: folder, packaged: true })
  expect(info).toMatchObject({
    name: 'Studio',
    version: '1.2.3',
    userDataFolder: join(folder, 'Studio'),
    resourcesFolder: join(folder, 'resources'),
  })
  expect(info.locale).toMatch(/^[a-z]{2,3}(-\w+)*$/)
  expect(readAppInfo({ rootFolder: folder, packaged: false, userDataFolder: '/data' }).userDataFolder).toBe('/data')
})

test.runIf(process.platform === 'linux')("the user's folders are those of the desktop, in the language of the user", async () => {
  // There is no user-dirs.dirs yet, so the English name is the fallback; this has to run before
  // the file is written.
  expect(downloadsFolder()).toBe(join(homedir(), 'Downloads'))
  mkdirSync(folder, { recursive: true })
  writeFileSync(join(folder, 'user-dirs.dirs'), 'XDG_DESKTOP_DIR="$HOME/桌面"\nXDG_DOWNLOAD_DIR="$HOME/下载"\n')
  expect(downloadsFolder()).toBe(join(homedir(), '下载'))
  // Desktop is looked up in the list. Videos has no entry there and keeps its English name,
  // "~/Desktop" has nothing after the folder and is not looked up, and an absolute path stays as
  // it is.
  const paths = ['~/Desktop/film.mp4', '~/Videos/film.mp4', '~/Desktop', '/Desktop/film.mp4'].map(expandHomePath)
  const expected = [join(homedir(), '桌面/film.mp4'), join(homedir(), 'Videos/film.mp4'), join(homedir(), 'Desktop'), '/Desktop/film.mp4']
  expect(await Promise.all(paths)).toEqual(expected)
})

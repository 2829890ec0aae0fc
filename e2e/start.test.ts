import { chmodSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { newUserDataFolder, openPage, runStudio, startStudio } from './studio'

interface LogEntry {
  event: string
  phase?: string
}

function startupLog(userDataFolder: string): LogEntry[] {
  const path = join(userDataFolder, 'logs', 'startup.log')
  const lines = existsSync(path) ? readFileSync(path, 'utf8').split('\n').slice(0, -1) : []
  return lines.map((line) => JSON.parse(line))
}

test('the studio opens its window, answers the interface and ends when asked to', async () => {
  const studio = await startStudio()
  await studio.page.getByRole('heading', { name: 'Projects' }).waitFor()
  expect(await studio.page.evaluate(() => typeof window.tovan)).toBe('object')
  expect(await studio.quit()).toBe(0)
  expect(startupLog(studio.userDataFolder).filter(({ event }) => event === 'requests-unanswered')).toEqual([])
  const phases = startupLog(studio.userDataFolder).filter(({ event }) => event === 'phase-complete')
  expect(phases.map(({ phase }) => phase)).toEqual(expect.arrayContaining(['configure-proxy', 'database-open-and-migrate']))
})

test('a second start leaves the work to the first one', async () => {
  const { page, process, userDataFolder } = await startStudio()
  expect(await runStudio({ userDataFolder }).ended).toBe(0)
  expect(await page.evaluate(() => typeof window.tovan)).toBe('object')
  expect(process.exitCode).toBeNull()
})

test('a start whose database can not be opened says so, and leaves the reason beside the backups', async () => {
  const userDataFolder = newUserDataFolder()
  writeFileSync(join(userDataFolder, 'tovan-studio.sqlite3'), 'This is <b>no</b> database. '.repeat(100))
  const studio = runStudio({ userDataFolder, environment: { LANG: 'ja_JP.UTF-8' } })
  const page = await openPage(studio)
  await page.getByText('ライブラリのファイルが壊れています').first().waitFor()
  expect(readFileSync(join(userDataFolder, 'database-backups', 'database-startup-errors.jsonl'), 'utf8')).toContain(
    'file is not a database',
  )
  // Closing it ends the program.
  await page.close({ runBeforeUnload: true })
  expect(await studio.ended).toBe(0)
})

test('a start after kills in the middle of start-up is as good as the first one', async () => {
  const userDataFolder = newUserDataFolder()
  for (const phase of ['configure-proxy', 'database-open-and-migrate', 'starter-project', 'default-voice-assets', 'mcp-start']) {
    const before = startupLog(userDataFolder).length
    const { process, ended } = runStudio({ userDataFolder })
    const hasBegun = () =>
      startupLog(userDataFolder)
        .slice(before)
        .some((entry) => entry.phase === phase)
    await vi.waitUntil(hasBegun, { interval: 2 })
    process.kill('SIGKILL')
    await ended
  }
  const studio = await startStudio({ userDataFolder })
  const { page } = studio
  const project = await page.evaluate(() => window.tovan!.localStore.createProject('雨夜'))
  expect(await page.evaluate(() => window.tovan!.localStore.listProjects())).toContainEqual(project)
  expect(await studio.quit()).toBe(0)
})

test('without a browser for its window the program ends with an error', async () => {
  const userDataFolder = newUserDataFolder()
  // On a screen that isn't there the system's dialog can't appear either, and nobody has to close it.
  const environment = { TOVAN_BROWSER_PATH: '/bin/false', DISPLAY: ':4096', WAYLAND_DISPLAY: '' }
  expect(await runStudio({ userDataFolder, environment }).ended).toBe(1)
  expect(startupLog(userDataFolder).map(({ event }) => event)).toContain('startup-failed')
})

test.runIf(process.platform === 'linux')('without a desktop the program says in one line that it needs one', async () => {
  const { ended, output } = runStudio({ environment: { DISPLAY: '', WAYLAND_DISPLAY: '' } })
  expect(await ended).toBe(1)
  expect(output()).toMatch(/^TovanStudio .*needs a desktop.*\n$/)
})

// Other systems bring their own dialogs.
test.runIf(process.platform === 'linux')('a data folder in which nothing can be kept is told in a dialog', async () => {
  const folder = newUserDataFolder()
  const notFolder = join(folder, 'a file')
  writeFileSync(notFolder, '')
  const said = join(folder, 'said')
  writeFileSync(join(folder, 'zenity'), `#!/bin/sh\necho "$@" > '${said}'\n`)
  chmodSync(join(folder, 'zenity'), 0o755)
  const environment = { PATH: `${folder}${delimiter}${process.env.PATH}`, XDG_CURRENT_DESKTOP: 'GNOME' }
  expect(await runStudio({ userDataFolder: join(notFolder, 'data'), environment }).ended).toBe(1)
  expect(readFileSync(said, 'utf8')).toContain(join(notFolder, 'data'))
})

test('the smoke check reports a usable interface and ends the program', async () => {
  const userDataFolder = newUserDataFolder()
  mkdirSync(userDataFolder, { recursive: true })
  const readyFile = join(userDataFolder, 'smoke', 'ready.json')
  expect(await runStudio({ userDataFolder, environment: { TOVAN_DESKTOP_SMOKE_READY_FILE: readyFile } }).ended).toBe(0)
  const report = readFileSync(readyFile, 'utf8')
  expect(report).toBe(`${JSON.stringify(JSON.parse(report))}\n`)
  expect(JSON.parse(report)).toMatchObject({ platform: process.platform, rendererReady: true, startupOutcome: 'ready' })
})

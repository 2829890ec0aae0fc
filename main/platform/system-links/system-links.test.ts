import { chmodSync, existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { openExternal, openPath, showItemInFolder, trashItem } from './index'

let folder: string
let opened: string

/** A machine without a desktop, whose default program for everything notes what it is given. */
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'links-'))
  opened = join(folder, 'opened')
  const program = join(folder, 'default-program')
  writeFileSync(program, `#!/bin/sh\nprintf '%s' "$1" > '${opened}'\n`)
  chmodSync(program, 0o755)
  for (const name of ['DISPLAY', 'WAYLAND_DISPLAY', 'XDG_CURRENT_DESKTOP', 'DESKTOP_SESSION', 'DBUS_SESSION_BUS_ADDRESS'])
    vi.stubEnv(name, undefined)
  vi.stubEnv('BROWSER', program)
})

afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true, force: true })
})

function file(name: string): string {
  writeFileSync(join(folder, name), 'text')
  return join(folder, name)
}

test.runIf(process.platform === 'linux')('web addresses reach the browser unchanged, others are refused', async () => {
  const url = 'https://example.test/a?b=$(id)&c=%22;ls'
  await openExternal(url)
  expect(readFileSync(opened, 'utf8')).toBe(url)
  for (const other of ['file:///etc/passwd', 'javascript:alert(1)', 'mailto:a@b.test', '-h'])
    await expect(openExternal(other)).rejects.toThrow()
  expect(readFileSync(opened, 'utf8')).toBe(url)
})

test.runIf(process.platform === 'linux')('without a file manager that selects items their folder is opened', async () => {
  await showItemInFolder(file('a, b.txt'))
  expect(readFileSync(opened, 'utf8')).toBe(folder)
})

test.runIf(process.platform === 'linux')('a file that nothing can open, or that is missing, is an error', async () => {
  vi.stubEnv('BROWSER', '/bin/false')
  await expect(openPath(file('a.txt'))).rejects.toThrow('no program')
  await expect(openPath(join(folder, 'missing'))).rejects.toThrow('ENOENT')
  await expect(showItemInFolder(join(folder, 'missing'))).rejects.toThrow('ENOENT')
})

test.runIf(process.platform === 'linux')('only the named item goes to the trash, whole', async () => {
  // The trash of a disk lies in the home folder when that is on the same disk.
  vi.stubEnv('HOME', folder)
  vi.stubEnv('XDG_DATA_HOME', join(folder, 'data'))
  const other = file('ab')
  mkdirSync(join(folder, 'a*'))
  file('a*/inside')
  await trashItem(join(folder, 'a*'))
  expect([existsSync(other), existsSync(join(folder, 'a*'))]).toEqual([true, false])
  const trashed = join(folder, 'data', 'Trash', 'files')
  expect(readdirSync(trashed).flatMap((name) => readdirSync(join(trashed, name)))).toEqual(['inside'])
  await expect(trashItem(join(folder, 'a*'))).rejects.toThrow('ENOENT')
})

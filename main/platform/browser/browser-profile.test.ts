import { lstatSync, mkdirSync, mkdtempSync, readdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { hostname, tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { prepareProfile } from './browser-profile'

test.runIf(process.platform === 'linux')(
  'a lock of the time when the computer had another name goes, the one of a browser that is ending stays',
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'browser-profile-'))
    onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
    const lock = join(folder, 'SingletonLock')
    symlinkSync('old-name-1234', lock)
    await prepareProfile(folder)
    expect(lstatSync(lock, { throwIfNoEntry: false })).toBeUndefined()
    symlinkSync(`${hostname()}-1234`, lock)
    await prepareProfile(folder)
    expect(lstatSync(lock, { throwIfNoEntry: false })).toBeDefined()
  },
)

test.runIf(process.platform === 'linux')('what a killed browser has left and no later one can use goes', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'browser-profile-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  for (const left of ['temporary', 'BrowserMetrics']) mkdirSync(join(folder, left), { recursive: true })
  writeFileSync(join(folder, 'temporary/SingletonSocket'), '')
  symlinkSync(join(folder, 'temporary/SingletonSocket'), join(folder, 'SingletonSocket'))
  symlinkSync(`${hostname()}-99999999`, join(folder, 'SingletonLock'))
  await prepareProfile(folder)
  expect(readdirSync(folder).sort()).toEqual(['Default', 'SingletonLock', 'SingletonSocket'])
  expect(readdirSync(join(folder, 'Default'))).toEqual(['Preferences'])
})

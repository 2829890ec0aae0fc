import { existsSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { DesktopUpdateState } from '#bridge/updates'
import { DesktopUpdateService } from './desktop-update-service'
import { openTestReleases, sendHalf, type TestReleases } from './test-releases'

let releases: TestReleases
/** What happened to the program, in order. */
let events: string[]
let states: DesktopUpdateState[]

beforeEach(async () => {
  for (const level of ['info', 'warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
  releases = await openTestReleases()
  ;[events, states] = [[], []]
})

afterEach(() => vi.restoreAllMocks())

type Deps = ConstructorParameters<typeof DesktopUpdateService>[0]

/** The program as it starts with this version. */
function startProgram(version = '1.2.8', changes: Partial<Deps> = {}): DesktopUpdateService {
  return new DesktopUpdateService({
    info: { version, packaged: true, resourcesFolder: join(releases.folder, 'resources'), userDataFolder: releases.folder },
    session: releases.session,
    settings: releases.settings,
    installer: { install: async (file) => void events.push(`installed ${readFileSync(file, 'utf8').slice(0, 5)}`) },
    openPath: async (file) => void events.push(`opened ${readFileSync(file, 'utf8').slice(0, 5)}`),
    countActiveGenerations: () => 0,
    prepareInstall: async () => void events.push('prepared'),
    recoverInstall: async () => void events.push('recovered'),
    onStateChanged: (state) => states.push(state),
    ...changes,
  })
}

const statuses = () => [...new Set(states.map(({ status }) => status))]
const stateFile = () => join(releases.folder, 'desktop-update-state.json')
const readStateFile = () => JSON.parse(readFileSync(stateFile(), 'utf8'))
const packageRequests = () => releases.requests.filter((request) => request.includes('.deb'))

async function downloaded(): Promise<DesktopUpdateService> {
  const program = startProgram()
  await program.check()
  expect(await program.download()).toMatchObject({ status: 'downloaded', errorCode: null })
  return program
}

test('an update is found, downloaded, kept over a restart, installed and recognised', async () => {
  const { sizeBytes } = releases.publish('1.2.9')
  const first = startProgram()
  expect(first.getState()).toMatchObject({ status: 'idle', currentVersion: '1.2.8' })
  const [one, other] = await Promise.all([first.check(), first.check()])
  expect(one).toMatchObject({ status: 'available', availableVersion: '1.2.9', sizeBytes, errorCode: null })
  expect(other).toEqual(one)
  expect(releases.requests.filter((request) => request.endsWith('.sig'))).toHaveLength(1)
  expect(await first.download()).toMatchObject({ status: 'downloaded', progressPercent: 100 })
  expect(statuses()).toEqual(['checking', 'available', 'downloading', 'downloaded'])
  expect(statSync(stateFile()).mode & 0o777).toBe(process.platform === 'win32' ? 0o666 : 0o600)

  const restarted = startProgram()
  expect(restarted.getState()).toMatchObject({ status: 'downloaded', availableVersion: '1.2.9', sizeBytes, progressPercent: 100 })
  expect(await restarted.install()).toMatchObject({ status: 'error', errorCode: 'UPDATE_CHECK_FAILED' })
  expect(await restarted.check()).toMatchObject({ status: 'downloaded', errorCode: null })
  // A second click changes nothing.
  await Promise.all([restarted.install(), restarted.install()])
  expect(restarted.getState().status).toBe('install-pending-verification')
  expect(events).toEqual(['prepared', 'installed 1.2.9'])
  expect(packageRequests()).toHaveLength(1)

  const { installerPath } = readStateFile().downloadedPackage
  const updated = startProgram('1.2.9')
  expect(updated.getState()).toMatchObject({ status: 'install-succeeded', availableVersion: null })
  expect(readStateFile()).toEqual({ lastSuccessfulVersion: '1.2.9' })
  updated.start()
  await vi.waitFor(() => expect(existsSync(installerPath)).toBe(false))
  updated.stop()
})

test('a start with the old version after an installation says that it has failed', async () => {
  releases.publish('1.2.9')
  await (await downloaded()).install()
  const mismatch = { status: 'error', errorCode: 'UPDATE_INSTALL_VERSION_MISMATCH', availableVersion: '1.2.9', retryable: true }
  expect(startProgram().getState()).toMatchObject(mismatch)
  expect(startProgram().getState()).toMatchObject({ status: 'idle' })
})

test('an older release is no update, and takes nothing from a newer one that waits', async () => {
  releases.publish('1.2.9')
  const program = await downloaded()
  releases.publish('1.2.7')
  const pending = { status: 'downloaded', availableVersion: '1.2.9', errorCode: 'UPDATE_MANIFEST_INVALID', retryable: true }
  expect(await program.check()).toMatchObject(pending)
  // The maker may have withdrawn it.
  expect(await program.install()).toMatchObject({ errorCode: 'UPDATE_CHECK_FAILED' })
  expect(events).toEqual([])

  // Installed by hand meanwhile.
  const newer = startProgram('1.3.0')
  expect(newer.getState()).toMatchObject({ status: 'idle' })
  expect(await newer.check()).toMatchObject({ status: 'up-to-date', availableVersion: null })
})

test('a newer release takes the place of the one that waits', async () => {
  releases.publish('1.2.9')
  const program = await downloaded()
  releases.publish('1.3.0')
  expect(await program.check()).toMatchObject({ status: 'available', availableVersion: '1.3.0', progressPercent: null })
  expect(readStateFile()).toEqual({})
  await program.download()
  await program.install()
  expect(events).toEqual(['prepared', 'installed 1.3.0'])
})

test('without a connection the downloaded update can still be installed', async () => {
  releases.publish('1.2.9')
  const program = await downloaded()
  releases.answers.clear()
  expect(await program.check()).toMatchObject({ status: 'downloaded', errorCode: 'UPDATE_CHECK_FAILED', retryable: true })
  await program.install()
  expect(events).toEqual(['prepared', 'installed 1.2.9'])
})

test('a download can be cancelled and goes on later; checks leave it alone', async () => {
  const published = releases.publish('1.2.9', Buffer.alloc(300_000, '1.2.9'))
  const content = releases.answers.get(releases.pathOf(published)) as Buffer
  releases.answers.set(releases.pathOf(published), sendHalf(content))
  const program = startProgram()
  await program.check()
  const download = program.download()
  await vi.waitFor(() => expect(program.getState()).toMatchObject({ status: 'downloading', progressPercent: 50 }))
  const asked = releases.requests.length
  expect(await program.check()).toMatchObject({ status: 'downloading' })
  expect(releases.requests).toHaveLength(asked)
  program.cancelDownload()
  expect(await download).toMatchObject({ status: 'download-cancelled', errorCode: 'UPDATE_DOWNLOAD_CANCELLED', progressPercent: null })

  releases.answers.set(releases.pathOf(published), content)
  expect(await program.download()).toMatchObject({ status: 'downloaded' })
  expect(packageRequests().at(-1)).toContain('bytes=150000-')
})

test('a truncated or changed package is never installed', async () => {
  const published = releases.publish('1.2.9')
  const path = releases.pathOf(published)
  const content = releases.answers.get(path) as Buffer
  const program = startProgram()
  await program.check()
  releases.answers.set(path, content.subarray(1))
  expect(await program.download()).toMatchObject({ status: 'error', errorCode: 'UPDATE_DOWNLOAD_FAILED', retryable: true })
  releases.answers.set(path, Buffer.alloc(content.length, 'x'))
  expect(await program.download()).toMatchObject({ status: 'error', errorCode: 'UPDATE_HASH_MISMATCH', retryable: true })
  releases.answers.set(path, content)
  expect(await program.download()).toMatchObject({ status: 'downloaded' })

  // Changed on the disk: opened by hand it is refused, for an installation it is fetched again.
  const { installerPath } = readStateFile().downloadedPackage
  writeFileSync(installerPath, Buffer.alloc(content.length, 'x'))
  await expect(program.openInstallerManually()).rejects.toThrow('integrity mismatch')
  await program.install()
  expect(events).toEqual(['prepared', 'installed 1.2.9'])
})

test('the installer that the user opens is checked against the signed release, also after a restart', async () => {
  releases.publish('1.2.9')
  await downloaded()
  const restarted = startProgram()
  await restarted.openInstallerManually()
  expect(events).toEqual(['opened 1.2.9'])
  const { installerPath } = readStateFile().downloadedPackage
  releases.publish('1.3.0')
  await expect(restarted.openInstallerManually()).rejects.toThrow('integrity mismatch')
  writeFileSync(installerPath, 'short')
  expect(startProgram().getState()).toMatchObject({ status: 'idle' })
  expect(readStateFile()).toEqual({})
  await expect(startProgram().openInstallerManually()).rejects.toThrow('The downloaded installer is no longer available.')
})

test('running generations hold an installation back before anything is stopped', async () => {
  releases.publish('1.2.9')
  await downloaded()
  // The second time they begin while the package is being checked.
  const active = [4, 0, 4]
  const program = startProgram('1.2.8', { countActiveGenerations: () => active.shift() ?? 0 })
  await program.check()
  const blocked = { status: 'install-blocked', errorCode: 'UPDATE_GENERATION_TASK_ACTIVE', blockedGenerationTaskCount: 4, retryable: true }
  expect([await program.install(), await program.install()]).toMatchObject([blocked, blocked])
  expect(events).toEqual([])
  expect(await program.install()).toMatchObject({ errorCode: null, blockedGenerationTaskCount: 0 })
  expect(events).toEqual(['prepared', 'installed 1.2.9'])
})

test.each([
  { message: 'The permission to install the update was not given.', code: 'UPDATE_INSTALL_PERMISSION_DENIED' },
  { message: 'The renderer save handshake timed out.', code: 'UPDATE_SAVE_TIMEOUT' },
  { message: 'Invalid target path', code: 'UPDATE_INVALID_INSTALL_LOCATION' },
  { message: 'dpkg is locked', code: process.platform === 'win32' ? 'UPDATE_SILENT_INSTALL_FAILED' : 'UPDATE_UNKNOWN' },
])('an installation that fails with "$message" gives the program back', async ({ message, code }) => {
  releases.publish('1.2.9')
  await downloaded()
  const install = () => Promise.reject(new Error(message))
  const program = startProgram('1.2.8', { installer: { install } })
  await program.check()
  expect(await program.install()).toMatchObject({ status: 'error', errorCode: code, retryable: true })
  expect(events).toEqual(['prepared', 'recovered'])
  expect(await program.check()).toMatchObject({ status: 'downloaded', errorCode: null })
})

test('a release that was withdrawn after a check is not downloaded', async () => {
  releases.publish('1.2.9')
  const program = startProgram()
  await program.check()
  releases.publishManifest(JSON.stringify({ schemaVersion: 2, version: '1.2.9', platforms: [], revokedVersions: ['1.2.9'] }))
  expect(await program.check()).toMatchObject({ status: 'error', errorCode: 'UPDATE_VERSION_REVOKED' })
  expect(await program.download()).toMatchObject({ status: 'error', errorCode: 'UPDATE_VERSION_REVOKED' })
  expect(packageRequests()).toEqual([])
})

test('a build without release settings, or one that no package installed, has no updates', async () => {
  const unset = startProgram('1.2.8', { settings: { ...releases.settings, trust: null } })
  expect(await unset.check()).toMatchObject({ status: 'unsupported', errorCode: 'UPDATE_CONFIGURATION_MISSING' })
  const info = { version: '1.2.8', resourcesFolder: join(releases.folder, 'resources'), userDataFolder: releases.folder }
  const development = startProgram('1.2.8', { info: { ...info, packaged: false } })
  expect(await development.install()).toMatchObject({ errorCode: 'UPDATE_DEVELOPMENT_MODE', retryable: false, developmentMode: true })
  if (process.platform === 'linux') {
    const unpacked = startProgram('1.2.8', { info: { ...info, packaged: true, resourcesFolder: '/nowhere' } })
    expect(await unpacked.check()).toMatchObject({ status: 'unsupported', errorCode: 'UPDATE_UNSUPPORTED_PLATFORM' })
  }
  expect(releases.requests).toEqual([])
  expect(existsSync(stateFile())).toBe(false)
})

test('a newer release that no server offers leaves the downloaded one to be installed', async () => {
  releases.publish('1.2.9')
  const program = await downloaded()
  releases.publish('1.3.0')
  for (const path of releases.answers.keys()) if (path.includes('v1.3.0') && path.endsWith('.yml')) releases.answers.delete(path)
  expect(await program.check()).toMatchObject({ status: 'downloaded', availableVersion: '1.2.9', errorCode: 'UPDATE_CHECK_FAILED' })
  await program.install()
  expect(events).toEqual(['prepared', 'installed 1.2.9'])
})

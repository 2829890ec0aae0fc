/*
 * Runs the transport against prepared answers, with version 1.2.9 published anew before each test.
 * The tests change what a path answers and then compare the logged package requests, whose host,
 * order and byte range show which server was used and where a transfer resumed. The bytes are read
 * back from disk, so a wrongly joined file fails as well.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { DesktopUpdateTransport } from './desktop-update-transport'
import type { DesktopUpdatePackage } from './release-manifest'
import { openTestReleases, sendHalf, type TestReleases } from './test-releases'

/**
 * The pattern repeats every 251 bytes, so byte 1000 is 247 and not 0. A second half put in the
 * wrong place, or begun from the start, would differ.
 */
const CONTENT = Buffer.from(Array.from({ length: 2_000 }, (_, index) => index % 251))
const MIRROR = { mirrorUrl: 'https://mirror.test', regionUrl: 'https://region.test' }

let releases: TestReleases
let published: DesktopUpdatePackage
let warnings: ReturnType<typeof vi.spyOn>

beforeEach(async () => {
  vi.spyOn(console, 'info').mockImplementation(() => {})
  // Kept so that a test can count the warnings; the transport logs one for each change of server.
  warnings = vi.spyOn(console, 'warn').mockImplementation(() => {})
  releases = await openTestReleases()
  published = releases.publish('1.2.9', CONTENT)
})

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

/**
 * The check has to come first, because it fills the list of servers that download() uses.
 */
async function checked(settings: { mirrorUrl: string | null; regionUrl: string | null } = releases.settings) {
  const transport = new DesktopUpdateTransport({ session: releases.session, settings, folder: join(releases.folder, 'packages') })
  await transport.check(published, 'https://releases.test')
  return transport
}

const download = async (transport: DesktopUpdateTransport, signal = new AbortController().signal) =>
  readFileSync(await transport.download(published, signal, () => {}))

/**
 * Leaves out the region and feed requests, so that just the transfers are compared.
 */
const packageRequests = () => releases.requests.filter((request) => request.includes('.deb'))

test.each([
  { region: '{"country":"CN"}', host: 'mirror' },
  { region: '{"country":"DE"}', host: 'releases' },
  { region: 'broken', host: 'releases' },
])('with the region $region the package comes from $host', async ({ region, host }) => {
  // 'broken' isn't JSON; the failed parse counts as a region far from the mirror and doesn't fail
  // the check.
  releases.answers.set('/region/api/download-region', Buffer.from(region))
  expect(await download(await checked(MIRROR))).toEqual(CONTENT)
  expect(packageRequests()).toEqual([`GET ${releases.pathOf(published, host)}`])
})

test('a server that offers something else than the signed package is passed over', async () => {
  const feed = releases.pathOf(published).replace(/[^/]+$/, 'latest-linux.yml')
  // The name asked for depends on the target, so all three get the wrong feed. Its version is
  // right, but the file name and size aren't.
  for (const name of ['latest.yml', 'latest-linux.yml', 'latest-mac.yml'])
    releases.answers.set(feed.replace('latest-linux.yml', name), Buffer.from('version: 1.2.9\nfiles:\n- url: x.deb\n  size: 1\n'))
  expect(await download(await checked(MIRROR))).toEqual(CONTENT)
  expect(packageRequests()).toEqual([`GET ${releases.pathOf(published, 'mirror')}`])
  expect(warnings).toHaveBeenCalledTimes(1)
  // Here no other server can step in, so the mismatch reaches the caller.
  await expect(checked()).rejects.toThrow('Update feed does not match the signed package identity.')
})

test('a transfer that breaks off goes on where it ended at the next try', async () => {
  const path = releases.pathOf(published)
  releases.answers.set(path, CONTENT.subarray(0, 1000))
  const transport = await checked()
  await expect(download(transport)).rejects.toThrow('1000 of 2000 bytes')
  releases.answers.set(path, CONTENT)
  expect(await download(transport)).toEqual(CONTENT)
  // Offsets count from 0: with bytes 0 to 999 on disk, the first one missing is 1000.
  expect(packageRequests()).toEqual([`GET ${path}`, `GET ${path} bytes=1000-`])
  // What is complete isn't fetched again.
  expect(await download(transport)).toEqual(CONTENT)
  expect(packageRequests()).toHaveLength(2)
})

test('a transfer without a byte for 45 seconds is taken over by the next server, and fails on the last one', async () => {
  // Just the clock and the interval of the watchdog are faked. Other timers stay real, so the
  // transfer itself can go on.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'performance'] })
  const path = releases.pathOf(published)
  releases.answers.set(path, sendHalf(CONTENT))
  const transport = await checked(MIRROR)
  const result = new Promise<Buffer>((resolve, reject) => {
    // At 1,000 bytes the clock jumps 50 seconds, which takes the watchdog past its limit of 45
    // while the server sends nothing more.
    const onProgress = (bytes: number) => bytes === CONTENT.length / 2 && vi.advanceTimersByTime(50_000)
    transport.download(published, new AbortController().signal, onProgress).then((file) => resolve(readFileSync(file)), reject)
  })
  expect(await result).toEqual(CONTENT)
  expect(packageRequests()).toEqual([`GET ${path}`, `GET ${releases.pathOf(published, 'mirror')} bytes=1000-`])

  // checked() reads this variable, so the new release must be assigned before it is called.
  published = releases.publish('1.3.0', CONTENT.subarray(1))
  releases.answers.set(releases.pathOf(published), sendHalf(CONTENT.subarray(1)))
  const alone = await checked()
  // Half of 1,999 is no whole number, so a threshold takes the place of the exact comparison
  // above.
  const stalled = alone.download(published, new AbortController().signal, (bytes) => bytes > 900 && vi.advanceTimersByTime(50_000))
  await expect(stalled).rejects.toThrow('The update download stalled.')
})

test('a package with other bytes never reaches its place', async () => {
  const path = releases.pathOf(published)
  // Bytes 50 to 59 change and the length stays 2,000, so the size alone can't give it away.
  const tampered = Buffer.from(CONTENT).fill(0, 50, 60)
  releases.answers.set(path, tampered)
  const transport = await checked()
  await expect(download(transport)).rejects.toThrow('integrity mismatch')
  releases.answers.set(path, Buffer.concat([CONTENT, CONTENT]))
  await expect(download(transport)).rejects.toThrow()
  releases.answers.set(path, CONTENT)
  // Neither the altered nor the doubled package may leave anything behind that spoils this try.
  expect(await download(transport)).toEqual(CONTENT)
})

test('a cancelled transfer asks no other server', async () => {
  releases.answers.set(releases.pathOf(published), sendHalf(CONTENT))
  const cancel = new AbortController()
  const transport = await checked(MIRROR)
  // Cancels at the first progress report, with the mirror still untried; the single request shows
  // that it was left alone.
  await expect(transport.download(published, cancel.signal, () => cancel.abort())).rejects.toThrow()
  expect(packageRequests()).toHaveLength(1)
  // The signal is already aborted, so this rejects before anything is requested.
  await expect(transport.download(published, cancel.signal, () => {})).rejects.toThrow('Update download cancelled.')
})

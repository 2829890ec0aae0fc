/*
 * Checks how the address and the key of the releases are read from variables and built-in
 * settings, and when a warning is due. The environment is passed in, so process.env stays
 * untouched.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { readReleaseSettings } from './release-settings'

afterEach(() => vi.restoreAllMocks())

test('updates need a secure address and a key', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const read = (RELEASES_PUBLIC_BASE_URL?: string, DESKTOP_UPDATE_PUBLIC_KEY?: string) =>
    readReleaseSettings({ RELEASES_PUBLIC_BASE_URL, DESKTOP_UPDATE_PUBLIC_KEY }).trust
  expect(read(' https://releases.test/files/ ', ' key ')).toEqual({ releaseUrl: 'https://releases.test/files', publicKey: 'key' })
  // Settings that are absent or blank mean that updates aren't set up, which is no reason to warn.
  expect([read(), read('https://releases.test', ' '), read('', 'key')]).toEqual([null, null, null])
  expect(warn).not.toHaveBeenCalled()
  // One address lacks HTTPS and the other is no URL; each gives one warning.
  expect([read('http://releases.test', 'key'), read('releases', 'key')]).toEqual([null, null])
  expect(warn).toHaveBeenCalledTimes(2)
})

test('no variable replaces the address and the key that are built in', () => {
  const builtIn = { releaseUrl: 'https://releases.test', updatePublicKey: 'key' }
  const { trust } = readReleaseSettings({ RELEASES_PUBLIC_BASE_URL: 'https://other.test', DESKTOP_UPDATE_PUBLIC_KEY: 'other' }, builtIn)
  expect(trust).toEqual({ releaseUrl: 'https://releases.test', publicKey: 'key' })
})

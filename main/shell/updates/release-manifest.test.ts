/*
 * Checks which published manifests are accepted and with which error code the others are refused.
 * Each test publishes on fresh local servers with a fresh key pair, then loads through the same
 * function as the program. Signature failures come first, then manifests that are signed correctly
 * but have unusable content.
 */
import { generateKeyPairSync } from 'node:crypto'
import { beforeEach, expect, test, vi } from 'vitest'
import { updateCodeOf } from './coded-update-error'
import { loadTrustedPackage } from './release-manifest'
import { openTestReleases, type TestReleases } from './test-releases'
import { resolveDesktopUpdateTarget } from './update-target'

let releases: TestReleases

beforeEach(async () => {
  // A key that can't be parsed is reported with a warning, which would clutter the output of the
  // tests.
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  releases = await openTestReleases()
})

const load = (publicKey = releases.settings.trust!.publicKey) =>
  loadTrustedPackage({ session: releases.session, releaseUrl: 'https://releases.test', publicKey })

/**
 * Resolves in both cases: an accepted manifest gives a word that equals no code, so a missing
 * refusal fails the comparison.
 */
const failure = (publicKey?: string) => load(publicKey).then(() => 'accepted', updateCodeOf)

test('the signed package is read, with a key in either form', async () => {
  const published = releases.publish('1.2.9')
  expect(await load()).toEqual(published)
  const pem = `-----BEGIN PUBLIC KEY-----\n${releases.settings.trust!.publicKey}\n-----END PUBLIC KEY-----`
  expect(await load(pem)).toEqual(published)
})

test('only the signature of the configured key counts', async () => {
  const manifest = JSON.stringify({ schemaVersion: 2, version: '1.2.9', platforms: [] })
  const other = generateKeyPairSync('ed25519').privateKey
  releases.publishManifest(manifest, other)
  expect(await failure()).toBe('UPDATE_MANIFEST_SIGNATURE_INVALID')

  const changed = Buffer.from(manifest.replace('1.2.9', '1.3.0')).toString('base64')
  // Each change is made after signing. "YQ" decodes, but encodes again as "YQ==", so the
  // envelope's schema refuses it before any signature is verified.
  for (const change of [{ payload: changed }, { payload: 'YQ' }, { payload: '' }, { algorithm: 'none' }, { signature: null }]) {
    releases.publishManifest(manifest, undefined, change)
    expect(await failure()).toBe('UPDATE_MANIFEST_SIGNATURE_INVALID')
  }

  releases.publish('1.2.9')
  const rsa = generateKeyPairSync('rsa', { modulusLength: 2048 }).publicKey.export({ format: 'der', type: 'spki' }).toString('base64')
  // The first key makes parsing throw, the second parses but has another type. Both must end in
  // the same code.
  for (const key of ['no key', rsa]) expect(await failure(key)).toBe('UPDATE_MANIFEST_SIGNATURE_INVALID')
})

/**
 * The entry must fit the machine that runs the tests, otherwise each case would end as an
 * unsupported system.
 */
const target = resolveDesktopUpdateTarget()
const updaterPackage = { fileName: 'studio.deb', sizeBytes: 5, sha512: 'aGFzaA==' }
const entry = { id: target, minimumOsVersion: '1.0', updaterPackage }

test.each([
  { name: 'a withdrawn version', change: { revokedVersions: ['1.2.8', '1.2.9'] }, code: 'UPDATE_VERSION_REVOKED' },
  { name: 'a leading zero', change: { version: '1.02.9' }, code: 'UPDATE_MANIFEST_INVALID' },
  { name: 'four numbers', change: { version: '1.2.9.1' }, code: 'UPDATE_MANIFEST_INVALID' },
  { name: 'no entry for this machine', change: { platforms: [null, { ...entry, id: 'amiga' }] }, code: 'UPDATE_UNSUPPORTED_OS' },
  { name: 'a newer system needed', change: { platforms: [{ ...entry, minimumOsVersion: '99' }] }, code: 'UPDATE_UNSUPPORTED_OS' },
  { name: 'no package', change: { platforms: [{ ...entry, updaterPackage: null }] }, code: 'UPDATE_MANIFEST_INVALID' },
  {
    name: 'a name that leads out of the folder',
    change: { platforms: [{ ...entry, updaterPackage: { ...updaterPackage, fileName: '../studio.deb' } }] },
    code: 'UPDATE_MANIFEST_INVALID',
  },
])('a signed manifest with $name is refused', async ({ change, code }) => {
  // The change is spread last and replaces whole fields, so every case differs from a valid
  // manifest in one field.
  releases.publishManifest(JSON.stringify({ schemaVersion: 2, version: '1.2.9', platforms: [entry], ...change }))
  expect(await failure()).toBe(code)
})

test('an answer that is no manifest is refused, a missing one is a failed request', async () => {
  // Nothing is published yet, so the server answers 404 and the error carries no code.
  expect(await failure()).toBeUndefined()
  // This text is signed properly; it fails only when the payload is parsed.
  releases.publishManifest('not JSON')
  expect(await failure()).toBe('UPDATE_MANIFEST_INVALID')
})

/*
 * Fetches the signed envelope of the latest release and turns it into the package for this
 * machine. The envelope's form is checked first, then the signature over the decoded payload, and
 * only then is the payload parsed as a manifest. From the manifest come the version, the entry for
 * this machine's target and its package. Refusals of the content carry an update code, while a
 * failed request throws an error without one.
 */
import { createPublicKey, type KeyObject, verify } from 'node:crypto'
import { z } from 'zod'
import { isRecord } from '#schema/record-reading'
import type { NetworkSession } from '../../platform/network'
import { codedUpdateError } from './coded-update-error'
import { resolveDesktopUpdateTarget, systemVersion, type UpdateTarget } from './update-target'
import { isVersionAtLeast, RELEASE_VERSION } from './update-versions'

/** The one package that the maker has signed for this machine. */
export interface DesktopUpdatePackage {
  version: string
  target: UpdateTarget
  fileName: string
  sizeBytes: number
  /** As base64. */
  sha512: string
}

interface Options {
  session: Pick<NetworkSession, 'fetch'>
  releaseUrl: string
  publicKey: string
}

const REQUEST_LIMIT_MS = 15_000

/** For requests whose answer must be the server's own, not that of a cache on the way. */
export const UNCACHED = { headers: { 'cache-control': 'no-cache' } }

/**
 * Buffer.from skips characters that aren't base64, so decoding alone refuses nothing. Encoding
 * again and comparing leaves one spelling for each value: "YQ" becomes "YQ==" and is refused.
 */
const canonicalBase64 = z.string().refine((text) => text !== '' && Buffer.from(text, 'base64').toString('base64') === text)

const DesktopUpdateSignatureEnvelope = z.object({
  schemaVersion: z.literal(1),
  algorithm: z.literal('ed25519'),
  payload: canonicalBase64,
  signature: canonicalBase64,
})

/**
 * Entries of platforms stay unknown here, so a malformed entry for another target doesn't spoil
 * the manifest. A missing list of revoked versions, or one that is no array, counts as empty.
 */
const DesktopUpdateManifest = z.object({
  schemaVersion: z.literal(2),
  version: z.string().regex(RELEASE_VERSION),
  platforms: z.array(z.unknown()),
  revokedVersions: z.array(z.unknown()).catch([]),
})

/**
 * Unknown fields are dropped by the schema, so only these three reach the result. The pattern for
 * the name refuses slashes, NUL, "." and "..", because the name is joined to a folder later.
 */
const UpdaterPackage = z.object({
  // Becomes the name of a file on this machine.
  fileName: z.string().regex(/^(?!\.\.?$)[^/\\\0]+$/),
  sizeBytes: z.int(),
  sha512: z.string().regex(/^[A-Za-z\d+/]+=*$/),
})

/** Fetches the release that the maker has signed last. Nothing of the answer counts before its signature was verified. */
export async function loadTrustedPackage({ session, releaseUrl, publicKey }: Options): Promise<DesktopUpdatePackage> {
  const response = await session.fetch(`${releaseUrl}/desktop/stable/latest.json.sig`, {
    ...UNCACHED,
    signal: AbortSignal.timeout(REQUEST_LIMIT_MS),
  })
  if (!response.ok) throw new Error(`Trusted update manifest request failed: HTTP ${response.status}.`)
  return readSignedPackage(readPayload(await response.text(), publicKey))
}

function readPayload(text: string, publicKey: string): string {
  // Text that isn't JSON throws from parseJson with UPDATE_MANIFEST_INVALID, not with the code for
  // signatures.
  const envelope = DesktopUpdateSignatureEnvelope.safeParse(parseJson(text))
  if (!envelope.success) throw codedUpdateError('Desktop update signature envelope is invalid.', 'UPDATE_MANIFEST_SIGNATURE_INVALID')
  // The signature covers these decoded bytes, and the same bytes are returned as text. What is
  // parsed later is therefore exactly what was verified.
  const payload = Buffer.from(envelope.data.payload, 'base64')
  if (!isSigned(payload, Buffer.from(envelope.data.signature, 'base64'), publicKey))
    throw codedUpdateError('Desktop update manifest signature verification failed.', 'UPDATE_MANIFEST_SIGNATURE_INVALID')
  return payload.toString('utf8')
}

function isSigned(payload: Buffer, signature: Buffer, publicKey: string): boolean {
  // An unreadable key throws; it counts as a signature that doesn't match, so the caller has a
  // single case to handle.
  try {
    const key = readPublicKey(publicKey)
    // Ed25519 does its own hashing, hence null for the algorithm. The type is checked first
    // because verify would accept other kinds of keys too.
    return key.asymmetricKeyType === 'ed25519' && verify(null, payload, key, signature)
  } catch (error) {
    console.warn('[TovanStudio][desktop-update] Public key or signature parsing failed.', error)
    return false
  }
}

/** A PEM text, or the base64 of the key's DER form. */
function readPublicKey(text: string): KeyObject {
  if (text.includes('-----BEGIN PUBLIC KEY-----')) return createPublicKey(text)
  return createPublicKey({ key: Buffer.from(text, 'base64'), format: 'der', type: 'spki' })
}

function readSignedPackage(payload: string): DesktopUpdatePackage {
  const manifest = DesktopUpdateManifest.safeParse(parseJson(payload))
  if (!manifest.success) throw codedUpdateError('Desktop update manifest schema is invalid.', 'UPDATE_MANIFEST_INVALID')
  const { version, platforms, revokedVersions } = manifest.data
  // A manifest can withdraw the very version that it names.
  if (revokedVersions.includes(version)) throw codedUpdateError(`Desktop update version ${version} is revoked.`, 'UPDATE_VERSION_REVOKED')

  const target = resolveDesktopUpdateTarget()
  // Without an entry for this target the empty object leaves the minimum undefined, which ends
  // below as an unsupported system, not as an invalid manifest.
  const { minimumOsVersion: minimum, updaterPackage } = platforms.filter(isRecord).find(({ id }) => id === target) ?? {}
  const system = systemVersion()
  if (typeof minimum !== 'string' || !isVersionAtLeast(system, minimum))
    throw codedUpdateError(`Operating system ${system} does not meet ${target} minimum ${String(minimum)}.`, 'UPDATE_UNSUPPORTED_OS')
  if (!isRecord(updaterPackage)) throw codedUpdateError(`Trusted update manifest has no package for ${target}.`, 'UPDATE_MANIFEST_INVALID')
  const signed = UpdaterPackage.safeParse(updaterPackage)
  if (!signed.success) throw codedUpdateError(`Trusted update package metadata is invalid for ${target}.`, 'UPDATE_MANIFEST_INVALID')
  return { version, target, ...signed.data }
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    throw codedUpdateError('Desktop update manifest is not JSON.', 'UPDATE_MANIFEST_INVALID')
  }
}

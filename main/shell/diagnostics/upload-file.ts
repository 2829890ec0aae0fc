import { openAsBlob } from 'node:fs'
import type { NetworkSession } from '../../platform/network'

const LIMIT_MS = 15 * 60 * 1000
/** What the request itself decides. */
const OWN_HEADERS = /^(?:content-length|host|trailer|te|upgrade|cookie2|keep-alive|transfer-encoding|connection|expect)$/i

/** Sends a file with one PUT, to where redirects lead. It is read as fast as the network takes it. */
export async function uploadFile(
  session: Pick<NetworkSession, 'fetch'>,
  path: string,
  target: { url: string; headers: Record<string, string> },
  limitMs = LIMIT_MS,
): Promise<void> {
  const headers = Object.entries(target.headers).filter(([name]) => !OWN_HEADERS.test(name))
  const signal = AbortSignal.timeout(limitMs)
  try {
    const response = await session.fetch(target.url, { method: 'PUT', headers, body: await openAsBlob(path), signal })
    await response.arrayBuffer().catch((cause: unknown) => {
      throw new Error('Diagnostic upload response was aborted.', { cause })
    })
    if (!response.ok) throw new Error(`Diagnostic upload failed with HTTP ${response.status}.`)
  } catch (error) {
    throw signal.aborted ? new Error('Diagnostic upload timed out.', { cause: error }) : error
  }
}

/*
 * Runs one local HTTP server that stands for all the maker's hosts, and signs releases with a key
 * pair of its own. The session rewrites each test address to a path that begins with the host's
 * name, and the server looks that path up in a map of answers. Publishing fills the map; tests may
 * also put their own answers there. Each request is recorded, so a test can tell what was fetched
 * and from which byte.
 */
import { createHash, generateKeyPairSync, sign } from 'node:crypto'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { NetworkSessions } from '../../platform/network'
import type { DesktopUpdatePackage } from './release-manifest'
import type { ReleaseSettings } from './release-settings'
import { resolveDesktopUpdateTarget } from './update-target'

/**
 * A function takes over the whole response, for servers that stall or fail.
 */
type Answer = (request: IncomingMessage, response: ServerResponse) => void

/** The maker's servers on this machine, for the running test: https://releases.test, https://mirror.test and https://region.test. */
export async function openTestReleases() {
  const { publicKey, privateKey } = generateKeyPairSync('ed25519')
  const answers = new Map<string, Buffer | Answer>()
  const requests: string[] = []
  const server = createServer((request, response) => {
    const { method, headers } = request
    // The names of packages hold a space, which arrives as %20, while the keys of the map are
    // plain text.
    const path = decodeURIComponent(request.url!)
    // A resumed download reads like "GET /releases/… bytes=150000-"; without a range that part is
    // left out.
    requests.push([method, path, headers.range].filter(Boolean).join(' '))
    const answer = answers.get(path)
    if (typeof answer === 'function') answer(request, response)
    else if (answer) sendFile(answer, request, response)
    else response.writeHead(404).end()
  })
  // Port 0 lets the system choose a free one, known only after the server listens.
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  const network = new NetworkSessions(async () => ({})).default
  const folder = mkdtempSync(join(tmpdir(), 'updates-'))
  mkdirSync(join(folder, 'resources'))
  // On Linux this marker makes the folder count as an installation that can be updated.
  writeFileSync(join(folder, 'resources', 'package-type'), 'deb\n')
  onTestFinished(async () => {
    // Open connections, such as one left by sendHalf, would otherwise keep the server from
    // closing.
    server.closeAllConnections()
    server.close()
    await network.closeAllConnections()
    rmSync(folder, { recursive: true, force: true })
  })

  const session = {
    fetch: ((url: string, init) =>
      network.fetch(url.replace(/^https:\/\/(\w+)\.test/, `http://127.0.0.1:${port}/$1`), init)) as typeof fetch,
  }
  const settings: ReleaseSettings = {
    trust: { releaseUrl: 'https://releases.test', publicKey: publicKey.export({ format: 'der', type: 'spki' }).toString('base64') },
    mirrorUrl: null,
    regionUrl: null,
  }

  // The change is applied after signing and can break any field of a valid envelope. Another key
  // gives a well-formed signature that the configured key doesn't confirm.
  function publishManifest(payload: string, key = privateKey, change: object = {}): void {
    const bytes = Buffer.from(payload)
    const signature = sign(null, bytes, key).toString('base64')
    const envelope = { schemaVersion: 1, algorithm: 'ed25519', payload: bytes.toString('base64'), signature, ...change }
    answers.set('/releases/desktop/stable/latest.json.sig', Buffer.from(JSON.stringify(envelope)))
  }

  /** Signs the release and offers its package on both servers. */
  function publish(version: string, content = Buffer.alloc(300_000, version)): DesktopUpdatePackage {
    const target = resolveDesktopUpdateTarget()
    const sha512 = createHash('sha512').update(content).digest('base64')
    const updaterPackage = { fileName: `Studio ${version}.deb`, sizeBytes: content.length, sha512 }
    publishManifest(JSON.stringify({ schemaVersion: 2, version, platforms: [{ id: target, minimumOsVersion: '1.0', updaterPackage }] }))
    // The manifest is published on the first host only; feeds and packages are on both.
    for (const host of ['releases', 'mirror']) {
      const feedFolder = `/${host}/desktop/v${version}/${target}`
      const feed = Buffer.from(feedText(version, updaterPackage))
      // The same feed stands under each platform's name, so the tests work on any supported
      // system.
      for (const name of ['latest.yml', 'latest-linux.yml', 'latest-mac.yml']) answers.set(`${feedFolder}/${name}`, feed)
      answers.set(`${feedFolder}/${updaterPackage.fileName}`, content)
    }
    return { version, target, ...updaterPackage }
  }

  const pathOf = ({ version, target, fileName }: DesktopUpdatePackage, host = 'releases') =>
    `/${host}/desktop/v${version}/${target}/${fileName}`
  return { answers, requests, folder, session, settings, publish, publishManifest, pathOf }
}

export type TestReleases = Awaited<ReturnType<typeof openTestReleases>>

/** Sends the first half of the file and then nothing more. */
export function sendHalf(content: Buffer): Answer {
  // The announced length is that of the whole file and the response is never ended, so the client
  // keeps waiting for the rest.
  return (_request, response) => {
    response.writeHead(200, { 'content-length': content.length })
    response.write(content.subarray(0, content.length / 2))
  }
}

function sendFile(content: Buffer, { method, headers }: IncomingMessage, response: ServerResponse): void {
  // No range, or one from byte 0, gives the whole file with status 200. With 300000 bytes,
  // "bytes=150000-" gives 206 and "bytes 150000-299999/300000".
  const start = Number(/^bytes=(\d+)-$/.exec(headers.range ?? '')?.[1] ?? 0)
  if (start) response.writeHead(206, { 'content-range': `bytes ${start}-${content.length - 1}/${content.length}` })
  response.end(method === 'HEAD' ? undefined : content.subarray(start))
}

/**
 * Holds what a reader of feeds may stumble over: a foreign file listed first, a quoted name, a
 * hash on the line below its field, and an indented version inside the release notes that mustn't
 * be taken for the real one.
 */
function feedText(version: string, { fileName, sha512, sizeBytes }: { fileName: string; sha512: string; sizeBytes: number }): string {
  return `version: ${version}
files:
  - url: other.AppImage
    sha512: b3RoZXI=
    size: 5
  - url: '${fileName}'
    sha512: >-
      ${sha512}
    size: ${sizeBytes}
path: other.AppImage
releaseNotes: |
  version: 9.9.9
releaseDate: '2026-03-01T00:00:00.000Z'
`
}

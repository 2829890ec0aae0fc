/*
 * Runs the import of shared worlds with real requests to a small HTTP server on this machine, and
 * checks link parsing separately without one. Tables of cases pair a link or a server's answer
 * with the expected address or message. The imports put their temporary files into a folder made
 * for each test, so listing it afterwards shows whether anything was left behind.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, onTestFinished, test } from 'vitest'
import { openTestStore } from '../test-store'
import { importWorldFromLink, type ShareLinkImport } from './world-share-links'
import { parseWorldShareUrl } from './world-share-url'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tovan-link-'))
})
afterEach(() => rmSync(folder, { recursive: true }))

async function serve(listener: RequestListener): Promise<string> {
  // Port 0 lets the system pick a free port, which is known only once the server listens.
  const server = createServer(listener).listen(0, '127.0.0.1')
  await new Promise((resolve) => server.once('listening', resolve))
  onTestFinished(() => {
    // Some answers never end, and their open connections would keep the server from closing.
    server.closeAllConnections()
    server.close()
  })
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
}

const policy = { shareDomain: 'share.example', allowDevelopmentHosts: true }

/**
 * The given options come last, so a test can shorten a limit or bring its own store.
 */
function importLink(url: string, options: Partial<ShareLinkImport> = {}) {
  const { packages } = openTestStore()
  return importWorldFromLink({ url, packages, policy, fetch, temporaryFolder: folder, ...options })
}

/**
 * The result is either the address or the error message, told apart by its https: beginning. The
 * host notshare.example ends with the share domain but lacks the dot before it, so it is refused.
 */
const links = [
  { link: ' https://share.example/w/1?key=2#top ', result: 'https://share.example/w/1?key=2' },
  { link: 'https://EU.share.example/w', result: 'https://eu.share.example/w' },
  { link: '  ', result: 'Share link is empty.' },
  { link: 'share.example/w', result: 'Share link is not a valid URL.' },
  { link: 'https://mei@share.example/w', result: 'Share link must not contain credentials.' },
  { link: 'https://notshare.example/w', result: 'Share link must point to share.example.' },
  { link: 'http://share.example/w', result: 'Share link must use https.' },
  { link: 'http://localhost:8080/w', result: 'Share link must point to share.example.' },
  { link: 'https://share.example/w', shareDomain: null, result: '[WORLD_LINK_NOT_CONFIGURED] Share links are not configured.' },
]
// The default replaces only undefined, so the null of the last case stays and stands for no share
// service.
for (const { link, result, shareDomain = policy.shareDomain } of links) {
  test(`reads the link "${link}"${shareDomain ? '' : ' without a share service'}`, () => {
    const read = () => parseWorldShareUrl(link, { shareDomain, allowDevelopmentHosts: false }).href
    if (result.startsWith('https:')) expect(read()).toBe(result)
    else expect(read).toThrow(result)
  })
}

test('adds a shared world as a new one, each time, and leaves no file behind', async () => {
  const { packages, worlds } = openTestStore()
  const { id } = worlds.createWorld({ name: 'Harbour' })
  // The served package lies in a subfolder of the test's folder, so the cleanup removes it as
  // well. It is the one item that the listing at the end still finds.
  const packagePath = join(mkdtempSync(join(folder, 'server-')), 'a.world')
  await packages.exportWorldPackage(id, packagePath)
  const address = await serve(({ url }, response) => {
    if (url === '/w') response.writeHead(302, { location: '/file' }).end()
    else response.end(readFileSync(packagePath))
  })
  // The store already holds Harbour, and both rounds import into that same store, so the second
  // copy needs a number.
  for (const worldName of ['Harbour copy', 'Harbour copy 2']) {
    const imported = await importLink(`${address}/w`, { packages })
    expect(imported).toMatchObject({ worldName, importMode: 'duplicate', sourceWorldId: id })
  }
  expect(readdirSync(folder)).toHaveLength(1)
})

const failures: { name: string; answer: RequestListener; options?: Partial<ShareLinkImport>; message: string }[] = [
  { name: 'a link that is gone', answer: (_, response) => response.writeHead(410).end(), message: '[WORLD_LINK_EXPIRED]' },
  { name: 'a service that fails', answer: (_, response) => response.writeHead(503).end(), message: '[WORLD_LINK_UNAVAILABLE]' },
  {
    name: 'a redirect to an insecure address',
    // Allowing development hosts does not help here, as plain http is accepted only for this
    // machine.
    answer: (_, response) => response.writeHead(302, { location: 'http://other.example/' }).end(),
    message: '[WORLD_LINK_UNAVAILABLE] Share link redirected to an insecure URL.',
  },
  {
    name: 'endless redirects',
    // The target resolves to the same server again and again, until the redirect limit ends it.
    answer: (_, response) => response.writeHead(302, { location: '/' }).end(),
    message: '[WORLD_LINK_UNAVAILABLE] Share link redirected too many times.',
  },
  {
    name: 'a page',
    // The body starts like a zip archive, so only the content type can give the page away.
    answer: (_, response) => response.writeHead(200, { 'content-type': 'text/html; charset=utf-8' }).end('PK\x03\x04'),
    message: '[WORLD_LINK_NOT_PACKAGE]',
  },
  { name: 'another file', answer: (_, response) => response.end('%PDF'), message: '[WORLD_LINK_NOT_PACKAGE]' },
  { name: 'next to nothing', answer: (_, response) => response.end('PK'), message: '[WORLD_LINK_NOT_PACKAGE]' },
  {
    name: 'a package that is larger than it says',
    // Writing before the end sends no content length, so the limit has to be noticed while
    // counting: 4 bytes and then 100 exceed 50.
    answer: (_, response) => {
      response.write('PK\x03\x04')
      response.end('0'.repeat(100))
    },
    options: { maxBytes: 50 },
    message: '[WORLD_LINK_TOO_LARGE] Share package exceeds 50 bytes.',
  },
  {
    name: 'silence in the middle',
    answer: (_, response) => response.write('PK\x03\x04'),
    options: { idleTimeoutMs: 50 },
    message: '[WORLD_LINK_TIMEOUT] Share link stopped responding.',
  },
  {
    name: 'a download that never ends',
    // A byte every 5 ms keeps the idle timer from running out, which leaves the total time as the
    // limit that ends this.
    answer: (_, response) => {
      response.write('PK\x03\x04')
      const timer = setInterval(() => response.write('0'), 5)
      response.on('close', () => clearInterval(timer))
    },
    options: { totalTimeoutMs: 100 },
    message: '[WORLD_LINK_TIMEOUT] Share link download took too long.',
  },
  {
    name: 'a connection that breaks off',
    // Breaks the connection only once the first bytes are written, so that the failure strikes the
    // body and not the request.
    answer: (_, response) => response.write('PK\x03\x04', () => response.destroy()),
    message: '[WORLD_LINK_NETWORK] Share link download was interrupted.',
  },
  { name: 'a damaged package', answer: (_, response) => response.end('PK\x03\x04'), message: '[WORLD_LINK_IMPORT_FAILED] Invalid .world' },
]
for (const { name, answer, options, message } of failures) {
  test(`tells of ${name}`, async () => {
    // A string given to toThrow has to be only a part of the message, so the code alone is enough
    // in some cases.
    await expect(importLink(await serve(answer), options)).rejects.toThrow(message)
    expect(readdirSync(folder)).toEqual([])
  })
}

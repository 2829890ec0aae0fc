import { mkdtempSync, rmSync } from 'node:fs'
import { createServer, request } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { WebSocket, WebSocketServer } from 'ws'
import { AppWindows } from '../windows/app-windows'
import { InterfaceServer } from './interface-server'
import { INTERFACE_ORIGIN } from './own-addresses'

const LOOK = { width: 800, height: 600, title: 'Test', backgroundColor: '#0f1014' }
const PICTURE = 'tovan://blob/picture.svg'
const SVG = '<svg xmlns="http://www.w3.org/2000/svg" width="8" height="8"/>'

const server = new InterfaceServer(async () => ({
  status: 200,
  headers: { 'Content-Type': 'text/html' },
  body: Buffer.from('<!doctype html><title>Interface</title>'),
}))
const folder = mkdtempSync(join(tmpdir(), 'strangers-'))
const windows = new AppWindows({ profileFolder: join(folder, 'profile'), own: server, hidden: true })
/** A web site that anybody may visit with any browser of this machine. */
const site = createServer((_, response) => response.setHeader('Content-Type', 'text/html').end('<!doctype html><title>Site</title>'))
const sockets = new WebSocketServer({ noServer: true })
let siteUrl: string

beforeAll(async () => {
  server.serveAssets(async () => ({
    status: 200,
    // Whatever a handler allows, strangers get no answer.
    headers: { 'Content-Type': 'image/svg+xml', 'Access-Control-Allow-Origin': '*' },
    body: Buffer.from(SVG),
  }))
  server.handleUpgrade('/bridge', (upgrade, socket, head) => sockets.handleUpgrade(upgrade, socket, head, () => {}))
  await server.start()
  await new Promise<void>((resolve) => site.listen(0, '127.0.0.1', resolve))
  siteUrl = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`
})
afterAll(async () => {
  await windows.close()
  for (const socket of sockets.clients) socket.terminate()
  await server.close()
  site.closeAllConnections()
  site.close()
  rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 })
})

/** What any program can send, headers that browsers forbid included. */
function ask(url: string, headers: Record<string, string>) {
  return new Promise<{ status: number; text: string }>((resolve, reject) => {
    request(url, { headers }, (response) => {
      let text = ''
      response.on('data', (data) => (text += data)).on('end', () => resolve({ status: response.statusCode!, text }))
    })
      .on('error', reject)
      .end()
  })
}

test('only requests that carry the key of a window reach the media', async () => {
  const { url, headers } = server.detour(PICTURE, 'everything')!
  const pagesOnly = server.detour(PICTURE, 'pages')!.headers
  const [keyName = ''] = Object.keys(headers)
  const strangers: Record<string, string>[] = [
    {},
    { origin: INTERFACE_ORIGIN, referer: `${INTERFACE_ORIGIN}/` },
    { [keyName]: '' },
    { [keyName]: 'é'.repeat(32) },
    { [keyName]: 'f'.repeat(64) },
    pagesOnly,
    { ...headers, host: 'tovan.localhost' },
    { ...headers, host: `rebound.example:${server.port}` },
  ]
  for (const stranger of strangers) expect(await ask(url, stranger)).toEqual({ status: 403, text: '' })
  expect(await ask(url, headers)).toEqual({ status: 200, text: SVG })
  expect((await ask(server.detour(`${INTERFACE_ORIGIN}/`, 'pages')!.url, {})).status).toBe(403)
})

test('the program’s own files are there before a window has its key, under their own name alone', async () => {
  const { pathname } = new URL(server.keepEmptyPage('<title>Empty</title>', 'w0', Promise.resolve(undefined)))
  const [empty, interfacePage, failure] = [pathname, '/', new URL(server.keepHtml('w1', 'Could not open /home/ann')).pathname].map(
    (path) => `http://127.0.0.1:${server.port}${path}`,
  )
  const own = { host: 'tovan.localhost' }
  expect(await ask(empty!, own)).toEqual({ status: 200, text: '<title>Empty</title>' })
  expect(await ask(interfacePage!, own)).toMatchObject({ status: 200 })
  expect(await ask(failure!, own)).toEqual({ status: 403, text: '' })
  for (const url of [empty!, interfacePage!]) {
    expect(await ask(url, { host: `rebound.example:${server.port}` })).toEqual({ status: 403, text: '' })
  }
})

test('only the interface, with the key of the socket, opens a socket', async () => {
  const address = server.socketUrl('/bridge')
  const guessed = address.replace(/key=.*/, `key=${'0'.repeat(64)}`)
  const connect = (url: string, origin?: string, headers?: Record<string, string>) =>
    new Promise<string>((resolve) => {
      const socket = new WebSocket(url, { origin, headers })
      socket.on('open', () => resolve('open')).on('error', (error) => resolve(error.message))
    })
  const refused = 'Unexpected server response: 403'
  expect(await connect(guessed, INTERFACE_ORIGIN)).toBe(refused)
  expect(await connect(address.replace(/\?.*/, ''), INTERFACE_ORIGIN)).toBe(refused)
  expect(await connect(address)).toBe(refused)
  expect(await connect(`ws://127.0.0.1:${server.port}//`)).toBe(refused)
  expect(await connect(address, siteUrl.slice(0, -1))).toBe(refused)
  expect(await connect(address, INTERFACE_ORIGIN, { host: 'rebound.example' })).toBe(refused)
  expect(await connect(address.replace('/bridge', '/other'), INTERFACE_ORIGIN)).toBe(refused)
  expect(await connect(address, INTERFACE_ORIGIN)).toBe('open')
})

test('a web site in another browser gets neither media nor a socket, even when it knows the addresses', async () => {
  const [visitor, own] = await Promise.all([windows.openWebPage(LOOK, { mayNavigate: (url) => url === siteUrl }), windows.open(LOOK)])
  await Promise.all([visitor.loadUrl(siteUrl), own.loadUrl(`${INTERFACE_ORIGIN}/`)])
  const direct = server.detour(PICTURE, 'everything')!.url
  const addresses = [PICTURE, direct, direct.replace('127.0.0.1', 'localhost'), `${INTERFACE_ORIGIN}/tovan-asset/blob/picture.svg`]
  const attempts = `(async () => {
    const load = (tag, src) => new Promise((resolve) => {
      const element = Object.assign(document.createElement(tag), { src, onload: () => resolve('shown'), onerror: () => resolve('refused') })
      document.documentElement.append(element)
    })
    const read = (url) => fetch(url).then((response) => response.ok ? 'read' : 'refused', () => 'refused')
    const connect = (url) => new Promise((resolve) => {
      Object.assign(new WebSocket(url), { onopen: () => resolve('open'), onerror: () => resolve('refused') })
    })
    const addresses = ${JSON.stringify(addresses)}
    return {
      title: document.title,
      bridge: typeof tovan,
      pictures: await Promise.all(addresses.map((url) => load('img', url))),
      bytes: await Promise.all(addresses.map(read)),
      socket: await connect(${JSON.stringify(server.socketUrl('/bridge'))}),
    }
  })()`
  const refused = addresses.map(() => 'refused')
  const unbridged = { bridge: 'undefined', pictures: refused, bytes: refused, socket: 'refused' }
  expect(await visitor.evaluate(attempts)).toEqual({ title: 'Site', ...unbridged })
  expect(await own.evaluate(attempts)).toMatchObject({
    title: 'Interface',
    pictures: ['shown', 'refused', 'refused', 'shown'],
    socket: 'open',
  })
})

import { randomBytes, timingSafeEqual } from 'node:crypto'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { type Detour, NO_WINDOWS, type OwnAddresses } from '../windows/page-rules'
import { ASSET_PATH, type CLOUD_PATH, INTERFACE_ORIGIN, KEYED_PATTERNS, ownPath, ownUrl } from './own-addresses'
import type { PageHandler, PageResponse } from './page-handler'
import { type AcceptUpgrade, type PageServer, refuseUpgrade } from './page-server'

const KEY_HEADER = 'x-tovan-key'
const EMPTY_PAGE_PATH = '/window/empty.html'
const { host: INTERFACE_HOST } = new URL(INTERFACE_ORIGIN)

/**
 * Serves the interface's page, the stored media and the script bridge on a port of this machine. Windows ask for all that belongs
 * to the user with a key that no page ever sees, so that no other program and no web site gets an answer. The program's own files
 * are no secret: a browser that knows the interface's host gets them without.
 */
export class InterfaceServer implements PageServer, OwnAddresses {
  readonly patterns = KEYED_PATTERNS
  readonly #server = createServer((request, response) => void this.#answer(request, response))
  readonly #keys = { everything: newKey(), pages: newKey(), socket: newKey() }
  readonly #html = new Map<string, Buffer>()
  readonly #firstPages = new Map<string, Promise<string | undefined>>()
  readonly #upgrades = new Map<string, AcceptUpgrade>()
  readonly #services: { prefix: string; handler: PageHandler }[] = []
  readonly #pages: PageHandler

  /** `pages` answers for the interface's own files. */
  constructor(pages: PageHandler) {
    this.#pages = pages
  }

  async start() {
    this.#server.on('upgrade', (request, socket, head) => {
      socket.on('error', () => socket.destroy())
      const accept = this.#upgradeFor(request)
      if (accept) accept(request, socket, head)
      else refuseUpgrade(socket)
    })
    await new Promise<void>((resolve, reject) => {
      this.#server.once('error', reject)
      this.#server.listen(0, '127.0.0.1', resolve)
    })
  }

  get port() {
    return (this.#server.address() as AddressInfo).port
  }

  /** Answers for stored media, under `tovan://`, `tovan-asset://` and their path of the interface's origin. */
  serveAssets(handler: PageHandler) {
    this.serve(ASSET_PATH, handler)
  }

  /** Answers for the paths of the interface's origin that begin with `prefix`. */
  serve(prefix: typeof ASSET_PATH | typeof CLOUD_PATH, handler: PageHandler) {
    this.#services.push({ prefix, handler })
  }

  handleUpgrade(path: string, accept: AcceptUpgrade) {
    this.#upgrades.set(path, accept)
  }

  socketUrl(path: string) {
    return `ws://127.0.0.1:${this.port}${path}?key=${this.#keys.socket}`
  }

  detour(url: string, access: 'everything' | 'pages'): Detour | undefined {
    const path = ownPath(url)
    if (path === undefined) return undefined
    return { url: `http://127.0.0.1:${this.port}${path}`, headers: { [KEY_HEADER]: this.#keys[access] } }
  }

  get resolverRule() {
    return `MAP ${INTERFACE_HOST}:80 127.0.0.1:${this.port}`
  }

  keepEmptyPage(html: string, name: string, firstPage: Promise<string | undefined>) {
    this.#firstPages.set(name, firstPage)
    // The browser leaves out what stands after "?" where it keeps a window's place.
    return `${this.#keep(EMPTY_PAGE_PATH, html)}?${name}`
  }

  keepHtml(windowId: string, html: string) {
    return this.#keep(`/window/${windowId}.html`, html)
  }

  async close() {
    this.#server.closeAllConnections()
    await new Promise((resolve) => this.#server.close(resolve))
  }

  #keep(path: string, html: string) {
    this.#html.set(path, Buffer.from(html))
    return INTERFACE_ORIGIN + path
  }

  #upgradeFor({ url = '', headers }: IncomingMessage): AcceptUpgrade | undefined {
    if (!URL.canParse(url, INTERFACE_ORIGIN)) return undefined
    const { pathname, searchParams } = new URL(url, INTERFACE_ORIGIN)
    const isOurs =
      this.#isAddressed(headers.host) && headers.origin === INTERFACE_ORIGIN && isKey(searchParams.get('key'), this.#keys.socket)
    return isOurs ? this.#upgrades.get(pathname) : undefined
  }

  /** A foreign name that leads to this machine stands in the Host header. */
  #isAddressed(host: string | undefined) {
    return host === `127.0.0.1:${this.port}`
  }

  #pageHandler(path: string): PageHandler {
    const html = this.#html.get(path)
    if (!html) return this.#pages
    return async () => ({ status: 200, headers: { 'Content-Type': 'text/html; charset=utf-8' }, body: html })
  }

  async #answer(request: IncomingMessage, response: ServerResponse) {
    const { [KEY_HEADER]: key, ...headers } = request.headers
    const path = request.url!
    const [file = '', query = ''] = path.split('?')
    const service = this.#services.find(({ prefix }) => path.startsWith(prefix))
    const isOpen = headers.host === INTERFACE_HOST && !service && (file === EMPTY_PAGE_PATH || !this.#html.has(file))
    const allowed = isOpen || isKey(key, this.#keys.everything) || (!service && isKey(key, this.#keys.pages))
    // Stored media and the cloud's answers have the interface's origin, but are none of its scripts.
    const wouldRun = service && /script|worker|worklet/.test(String(headers['sec-fetch-dest']))
    if (!allowed || wouldRun || !(isOpen || this.#isAddressed(headers.host))) {
      response.writeHead(403).end()
      return
    }
    const firstPage = file === EMPTY_PAGE_PATH && (await this.#firstPages.get(query))
    if (firstPage) {
      response.writeHead(302, { Location: firstPage }).end()
      return
    }
    try {
      const handler = service?.handler ?? this.#pageHandler(file)
      const answer = await handler({ url: ownUrl(path), method: request.method!, headers, body: request })
      response.writeHead(answer.status, service ? answer.headers : withoutWindows(answer.headers))
      const body = answer.body instanceof Readable ? answer.body : Readable.from(answer.body ? [answer.body] : [])
      if (request.method === 'HEAD') {
        body.destroy()
        response.end()
      } else await pipeline(body, response)
    } catch (error) {
      // A page that stops loading, as video elements do all the time, is no failure.
      if (!response.destroyed) console.error(`[TovanStudio][page-server] ${request.method} ${path.replace(/\?.*/, '')} failed`, error)
      response.destroy()
    }
  }
}

/** A policy that the page has already holds beside it. */
function withoutWindows(headers: PageResponse['headers']): PageResponse['headers'] {
  const name = 'Content-Security-Policy'
  return { ...headers, [name]: [NO_WINDOWS[name], headers[name] ?? []].flat().join(', ') }
}

const newKey = () => randomBytes(32).toString('hex')

function isKey(given: unknown, key: string) {
  const bytes = Buffer.from(typeof given === 'string' ? given : '')
  return bytes.length === key.length && timingSafeEqual(bytes, Buffer.from(key))
}

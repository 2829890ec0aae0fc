import { lookup } from 'node:dns'
import { BlockList, isIP, type LookupFunction } from 'node:net'
import { Agent } from 'undici'
import type { WebImage } from '#bridge/local-store/files'
import type { NetworkSession } from '../platform/network'

const MAX_BYTES = 50 * 1024 * 1024
const MAX_REDIRECTS = 5
const TIMEOUT_MS = 60_000
/** What a canvas shows and generation services take. Other pictures are converted. */
const OWN_TYPES: Readonly<Record<string, string>> = { png: 'image/png', jpeg: 'image/jpeg', webp: 'image/webp' }
const CONVERTED_FORMATS = new Set(['gif', 'heif', 'tiff'])

/**
 * Fetches pictures that the user drags or pastes from web pages. The page that they come from chooses the address, so it must
 * not lead to this computer, to its network, or to anything but a picture.
 */
export class WebImages {
  readonly #session: Pick<NetworkSession, 'fetch' | 'resolveProxy'>
  readonly #isLocal: (address: string) => boolean
  readonly #direct: Agent

  constructor(session: Pick<NetworkSession, 'fetch' | 'resolveProxy'>, isLocal = isLocalAddress) {
    this.#session = session
    this.#isLocal = isLocal
    this.#direct = new Agent({ connect: { lookup: refuseLocal(isLocal) } })
  }

  async fetch(url: string): Promise<WebImage> {
    const signal = AbortSignal.timeout(TIMEOUT_MS)
    let address = this.#requireWebAddress(url)
    for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects += 1) {
      const response = await this.#request(address, signal)
      const target = response.status >= 300 && response.status < 400 ? response.headers.get('location') : null
      if (target === null) {
        if (!response.ok) throw new Error(`The image's server answered HTTP ${response.status}.`)
        return toWebImage(await readLimited(response))
      }
      await response.body?.cancel()
      address = this.#requireWebAddress(target, address)
    }
    throw new Error('The image is redirected too many times.')
  }

  /** What is looked up here is checked as it is used. With a proxy, the proxy looks it up. */
  async #request(address: URL, signal: AbortSignal): Promise<Response> {
    const options: RequestInit = { signal, redirect: 'manual', headers: { Accept: 'image/webp,image/png,image/jpeg,image/*;q=0.5' } }
    const isDirect = (await this.#session.resolveProxy(address.href)).startsWith('DIRECT')
    return isDirect ? fetch(address, { ...options, dispatcher: this.#direct } as object) : this.#session.fetch(address, options)
  }

  #requireWebAddress(url: string, base?: URL): URL {
    const address = new URL(url, base)
    const host = address.hostname.replace(/^\[|\]$/g, '')
    if (address.protocol !== 'https:' && address.protocol !== 'http:') throw new Error('An image must have a web address.')
    if (isIP(host) ? this.#isLocal(host) : /(^|\.)(localhost|local|internal)\.?$/.test(host)) throw localAddressError(host)
    return address
  }
}

const LOCAL = new BlockList()
for (const network of ['0.0.0.0/8', '10.0.0.0/8', '100.64.0.0/10', '127.0.0.0/8', '169.254.0.0/16', '172.16.0.0/12', '192.168.0.0/16']) {
  const [address, bits] = network.split('/')
  LOCAL.addSubnet(address!, Number(bits))
}
for (const network of ['::/127', 'fc00::/7', 'fe80::/10']) {
  const [address, bits] = network.split('/')
  LOCAL.addSubnet(address!, Number(bits), 'ipv6')
}

/** IPv4 addresses in the form of IPv6 count as what they are. Proxies on this computer stand 198.18.0.0/15 in for all of the web. */
export function isLocalAddress(address: string): boolean {
  return LOCAL.check(address, isIP(address) === 6 ? 'ipv6' : 'ipv4')
}

function refuseLocal(isLocal: (address: string) => boolean): LookupFunction {
  return (host, options, callback) =>
    lookup(host, { ...options, all: true }, (error, addresses) => {
      const failure = error ?? (addresses.some(({ address }) => isLocal(address)) ? localAddressError(host) : null)
      const [first] = addresses ?? []
      if (failure || !first) callback(failure ?? new Error(`${host} has no address.`), [])
      else if (options.all) callback(null, addresses)
      else callback(null, first.address, first.family)
    })
}

const localAddressError = (host: string) => new Error(`${host} is an address of the local network.`)

async function readLimited({ headers, body }: Response): Promise<Buffer> {
  const tooLarge = new Error(`The image is larger than ${MAX_BYTES} bytes.`)
  if (Number(headers.get('content-length')) > MAX_BYTES) {
    await body?.cancel()
    throw tooLarge
  }
  const chunks: Uint8Array[] = []
  let size = 0
  for await (const chunk of body ?? []) {
    size += chunk.length
    if (size > MAX_BYTES) throw tooLarge
    chunks.push(chunk)
  }
  return Buffer.concat(chunks)
}

/** What the bytes are, whatever the server says. */
async function toWebImage(bytes: Buffer): Promise<WebImage> {
  const { default: sharp } = await import('sharp')
  const { format } = await sharp(bytes).metadata()
  const mimeType = OWN_TYPES[format]
  if (mimeType) return { mimeType, bytes }
  if (!CONVERTED_FORMATS.has(format)) throw new Error(`The web address holds no picture but ${format}.`)
  return { mimeType: 'image/png', bytes: await sharp(bytes).rotate().png().toBuffer() }
}

import { lookup } from 'node:dns'
import { BlockList, isIP, type LookupFunction } from 'node:net'
import { Agent } from 'undici'
import type { NetworkSession } from './network-session'

const MAX_REDIRECTS = 5
/** A name without a dot is that of a machine nearby. */
const LOCAL_NAME = /^[^.]+$|\.(?:localhost|local|internal|lan|home\.arpa)$/

/**
 * Fetches what somebody else has chosen the address of, such as a web page or an agent. It must not lead to this computer or its network,
 * be it by a redirect.
 */
export class PublicWeb {
  readonly #session: Pick<NetworkSession, 'fetch' | 'resolveProxy'>
  readonly #isLocal: (address: string) => boolean
  readonly #direct: Agent

  constructor(session: Pick<NetworkSession, 'fetch' | 'resolveProxy'>, isLocal = isLocalAddress) {
    this.#session = session
    this.#isLocal = isLocal
    this.#direct = new Agent({ connect: { lookup: refuseLocal(isLocal) } })
  }

  /** The global fetch, for public web addresses alone. */
  readonly fetch = async (input: string | URL | Request, init?: RequestInit): Promise<Response> => {
    let address = this.#requireWebAddress(input instanceof Request ? input.url : input)
    for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects += 1) {
      const response = await this.#request(address, { ...init, redirect: 'manual' })
      const target = response.status >= 300 && response.status < 400 ? response.headers.get('location') : null
      if (target === null) return response
      await response.body?.cancel()
      address = this.#requireWebAddress(target, address)
    }
    throw new Error(`${address.hostname} redirects too many times.`)
  }

  /** What is looked up here is checked as it is used. With a proxy, the proxy looks it up. */
  async #request(address: URL, options: RequestInit): Promise<Response> {
    const isDirect = (await this.#session.resolveProxy(address.href)).startsWith('DIRECT')
    return isDirect ? fetch(address, { ...options, dispatcher: this.#direct } as object) : this.#session.fetch(address, options)
  }

  #requireWebAddress(url: string | URL, base?: URL): URL {
    const address = new URL(url, base)
    const host = address.hostname.replace(/^\[|\]$|\.$/g, '')
    if (address.protocol !== 'https:' && address.protocol !== 'http:') throw new Error(`${address.protocol} begins no web address.`)
    if (isIP(host) ? this.#isLocal(host) : LOCAL_NAME.test(host)) throw localAddressError(host)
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

import { connect } from 'node:net'
import { isBypassed } from './bypass-rules'
import { ProxyScript } from './proxy-script'
import { parseProxyList, parseProxyServer, type ProxyServer, proxyPort } from './proxy-server'
import type { SystemProxy } from './system-proxy'

/** Bypass rules are hosts separated by ";", in the form that browsers take. */
export type ProxyConfig =
  | { mode: 'direct' }
  | { mode: 'system'; proxyBypassRules?: string }
  | { mode: 'fixed_servers'; proxyRules: string; proxyBypassRules?: string }

/** A change of the system's settings counts after this time. */
const SYSTEM_PROXY_MS = 5_000
/** How long a proxy that takes no connection is passed over where others are named. */
const UNREACHABLE_MS = 60_000
const REACH_LIMIT_MS = 3_000

/** Knows the proxy servers for each address. */
export class ProxyChoice {
  readonly #readSystemProxy: () => Promise<SystemProxy>
  readonly #unreachable = new Map<string, number>()
  #systemProxy: { settings: Promise<SystemProxy>; at: number } | null = null
  #script: ProxyScript | null = null
  config: ProxyConfig = { mode: 'system' }

  constructor(readSystemProxy: () => Promise<SystemProxy>) {
    this.#readSystemProxy = readSystemProxy
  }

  /** In the order of preference. */
  async servers(url: URL): Promise<ProxyServer[]> {
    const config = this.config
    if (config.mode === 'direct' || isBypassed(url, config.proxyBypassRules ?? '')) return [null]
    if (config.mode === 'fixed_servers') return [parseProxyServer(config.proxyRules)]
    const system = await this.#currentSystemProxy()
    if (system.scriptUrl) {
      if (this.#script?.url !== system.scriptUrl) this.#script = new ProxyScript(system.scriptUrl)
      const servers = parseProxyList(await this.#script.find(url))
      return servers.length > 0 ? servers : [null]
    }
    if (isBypassed(url, system.bypassRules ?? '')) return [null]
    const secure = url.protocol === 'https:' || url.protocol === 'wss:'
    const server = (secure ? system.https : system.http) || system.other
    return [server ? parseProxyServer(server) : null]
  }

  /** The most preferred one that takes connections. */
  async server(url: URL): Promise<ProxyServer> {
    const servers = await this.servers(url)
    for (const server of servers.slice(0, -1)) if (!server || (await this.#isReachable(server))) return server
    return servers.at(-1) ?? null
  }

  #currentSystemProxy(): Promise<SystemProxy> {
    if (!this.#systemProxy || performance.now() - this.#systemProxy.at > SYSTEM_PROXY_MS) {
      const settings = this.#readSystemProxy().catch((error) => {
        console.warn('[TovanStudio][network] the proxy settings of the system could not be read', error)
        return {}
      })
      this.#systemProxy = { settings, at: performance.now() }
    }
    return this.#systemProxy.settings
  }

  async #isReachable(server: URL): Promise<boolean> {
    if (performance.now() < (this.#unreachable.get(server.host) ?? 0)) return false
    const reachable = await takesConnection(server)
    if (!reachable) this.#unreachable.set(server.host, performance.now() + UNREACHABLE_MS)
    return reachable
  }
}

function takesConnection(server: URL): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect({ host: server.hostname, port: Number(proxyPort(server)), timeout: REACH_LIMIT_MS })
    const answer = (reachable: boolean) => () => {
      socket.destroy()
      resolve(reachable)
    }
    socket.once('connect', answer(true)).once('timeout', answer(false)).once('error', answer(false))
  })
}

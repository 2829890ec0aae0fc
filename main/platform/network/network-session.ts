import type { Agent } from 'node:http'
import type { Socket } from 'node:net'
import { ProxyAgent } from 'proxy-agent'
import { ProxyChoice, type ProxyConfig } from './proxy-choice'
import { formatProxyList, parseProxyServer } from './proxy-server'
import { SessionDispatcher } from './session-dispatcher'
import type { SystemProxy } from './system-proxy'

/** A way to the network that all requests made through it share. A new session follows the system's proxy settings. */
export class NetworkSession {
  readonly #proxies: ProxyChoice
  readonly #dispatcher: SessionDispatcher
  readonly #webSockets = new Set<Socket>()

  /** For WebSockets, as the `agent` of their options. */
  readonly webSocketAgent: Agent

  constructor(readSystemProxy: () => Promise<SystemProxy>) {
    this.#proxies = new ProxyChoice(readSystemProxy)
    this.#dispatcher = new SessionDispatcher(this.#proxies)
    this.webSocketAgent = new ProxyAgent({
      getProxyForUrl: async (url, request) => {
        request.once('socket', (socket) => {
          this.#webSockets.add(socket)
          socket.once('close', () => this.#webSockets.delete(socket))
        })
        const server = await this.#proxies.server(new URL(url))
        // The proxy looks the host up, as it does for all other requests.
        return server?.href.replace(/^socks5:/, 'socks5h:') ?? ''
      },
    })
  }

  /** Counts for requests from now on. Connections that are open stay open. */
  setProxy(config: ProxyConfig): void {
    if (config.mode === 'fixed_servers' && !parseProxyServer(config.proxyRules)) throw new Error('The proxy server is not a valid address.')
    this.#proxies.config = config
  }

  /** Has the form of a proxy script's answer, such as "PROXY 127.0.0.1:8080" or "DIRECT". Holds no passwords. */
  async resolveProxy(url: string): Promise<string> {
    return formatProxyList(await this.#proxies.servers(new URL(url)))
  }

  /** The global fetch, over this session. */
  readonly fetch: typeof globalThis.fetch = (input, init) => {
    const dispatched: object = { ...init, dispatcher: this.#dispatcher }
    return globalThis.fetch(input, dispatched)
  }

  /** They would stay on their way for ever. Whoever needs one opens it again. */
  closeWebSockets(): void {
    for (const socket of this.#webSockets) socket.destroy()
  }

  /** Requests under way fail. */
  async closeAllConnections(): Promise<void> {
    this.closeWebSockets()
    await this.#dispatcher.closeAllConnections()
  }
}

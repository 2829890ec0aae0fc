/** After this time a script is loaded again: the machine may have moved to another network. */
const RELOAD_MS = 60_000
const LOAD_LIMIT_MS = 5_000

type FindProxy = (url: string) => Promise<string>

/** A proxy auto-configuration script (PAC), which names the proxies for an address. */
export class ProxyScript {
  readonly url: string
  #findProxy: Promise<FindProxy> | null = null
  #loadedAt = 0

  constructor(url: string) {
    this.url = url
  }

  /** Gives "DIRECT" when the script can't be used, as away from the network that it belongs to. */
  async find(url: URL): Promise<string> {
    if (!this.#findProxy || performance.now() - this.#loadedAt > RELOAD_MS) {
      this.#loadedAt = performance.now()
      this.#findProxy = this.#load()
    }
    try {
      const findProxy = await this.#findProxy
      // The rest of a secure address is nobody else's business.
      return await findProxy(`${url.origin}/`)
    } catch (error) {
      console.warn('[TovanStudio][network] proxy script failed', { url: this.url, message: String(error) })
      return 'DIRECT'
    }
  }

  async #load(): Promise<FindProxy> {
    const { PacProxyAgent } = await import('pac-proxy-agent')
    let timer: NodeJS.Timeout | undefined
    const limit = new Promise<never>((_, reject) => {
      timer = setTimeout(() => reject(new Error(`not loaded within ${LOAD_LIMIT_MS} ms`)), LOAD_LIMIT_MS)
    })
    return Promise.race([new PacProxyAgent(this.url).getResolver(), limit]).finally(() => clearTimeout(timer))
  }
}

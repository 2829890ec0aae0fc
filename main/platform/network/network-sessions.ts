import { NetworkSession } from './network-session'
import { readSystemProxy, type SystemProxy } from './system-proxy'

/** The default session and those with a name, which live as long as the process. */
export class NetworkSessions {
  readonly #readSystemProxy: () => Promise<SystemProxy>
  readonly #byName = new Map<string, NetworkSession>()
  readonly default: NetworkSession

  constructor(read: () => Promise<SystemProxy> = readSystemProxy) {
    this.#readSystemProxy = read
    this.default = new NetworkSession(read)
  }

  /** The same session for the same name. Nothing of it is stored. */
  fromPartition(name: string): NetworkSession {
    const session = this.#byName.get(name) ?? new NetworkSession(this.#readSystemProxy)
    this.#byName.set(name, session)
    return session
  }
}

const SCHEMES = ['http', 'https', 'socks', 'socks4', 'socks5']

/** Providers whose servers are reached faster without a proxy. */
export const providerDirectBypassRules = '*.volces.com'

export interface ProxyServerText {
  /** Scheme, host and port: what may be shown and stored. */
  rule: string
  /** The rule with the user name and password that were given. */
  address: string
}

/** Reads a proxy server as users and environment variables write it, such as "proxy.lan:8080". Null when it can't be one. */
export function parseProxyRule(text: string): ProxyServerText | null {
  const [, given = 'http', rest] = /^(?:([a-z][a-z0-9+.-]*):\/\/)?(.*)$/is.exec(text.trim())!
  const scheme = given.toLowerCase().replace('socks5h', 'socks5')
  if (!SCHEMES.includes(scheme) || !URL.canParse(`http://${rest}`)) return null
  const url = new URL(`http://${rest}`)
  // Each scheme drops its own default port.
  const port = url.port || new URL(`https://${rest}`).port
  if (!port) return null
  const login = url.username && `${url.username}${url.password && `:${url.password}`}@`
  return { rule: `${scheme}://${url.hostname}:${port}`, address: `${scheme}://${login}${url.hostname}:${port}` }
}

export function requireProxyRules(text: string): string {
  const server = parseProxyRule(text)
  if (!server) throw new Error('The proxy server needs a host and a port, such as http://127.0.0.1:8080 or socks5://127.0.0.1:1080.')
  // The rule is stored in the clear, and without its login every request would fail at the proxy.
  if (server.address !== server.rule) throw new Error('A proxy login is taken only from the proxy environment variable.')
  return server.rule
}

/** Host patterns from any number of lists, joined by ";" and without repeats. */
export function mergeProxyBypassRules(...lists: string[]): string {
  const patterns = lists.flatMap((list) => list.split(/[;,\s]+/))
  // The rule "<-loopback>" would send the interface's own requests to the proxy.
  return [...new Set(patterns.filter((pattern) => pattern && pattern !== '<-loopback>'))].join(';')
}

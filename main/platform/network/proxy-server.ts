/** A proxy server's address, or null for the direct way. */
export type ProxyServer = URL | null

const DEFAULT_PORTS: Record<string, string> = { 'http:': '80', 'https:': '443' }
/** How proxy scripts name each kind of server. */
const KINDS: Record<string, string> = { 'http:': 'PROXY', 'https:': 'HTTPS', 'socks4:': 'SOCKS4', 'socks5:': 'SOCKS5' }
const SCHEMES: Record<string, string> = { PROXY: 'http', HTTP: 'http', HTTPS: 'https', SOCKS: 'socks5', SOCKS5: 'socks5', SOCKS4: 'socks4' }

/** Reads "host:port" or "scheme://user:password@host:port". Null when it is no proxy's address. */
export function parseProxyServer(text: string): URL | null {
  const address = (/^[a-z][a-z0-9+.-]*:\/\//i.test(text) ? text : `http://${text}`)
    .replace(/^socks(5h)?:/i, 'socks5:')
    .replace(/^socks4a:/i, 'socks4:')
  if (!URL.canParse(address)) return null
  const url = new URL(address)
  return url.hostname && KINDS[url.protocol] ? url : null
}

export function proxyPort(server: URL): string {
  return server.port || (DEFAULT_PORTS[server.protocol] ?? '1080')
}

/** Reads the answer of a proxy script, such as "PROXY a:8080; DIRECT". What can't be used is passed over. */
export function parseProxyList(list: string): ProxyServer[] {
  return list.split(';').flatMap((entry): ProxyServer[] => {
    const [kind = '', address] = entry.trim().split(/\s+/)
    if (kind.toUpperCase() === 'DIRECT') return [null]
    const scheme = SCHEMES[kind.toUpperCase()]
    const server = scheme && address ? parseProxyServer(`${scheme}://${address}`) : null
    return server ? [server] : []
  })
}

/** The form that parseProxyList reads, without user names and passwords. */
export function formatProxyList(servers: readonly ProxyServer[]): string {
  return servers.map((server) => (server ? `${KINDS[server.protocol]} ${server.hostname}:${proxyPort(server)}` : 'DIRECT')).join('; ')
}

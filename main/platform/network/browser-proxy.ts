import type { ProxyConfig } from './proxy-choice'
import { parseProxyServer, proxyPort } from './proxy-server'

/** What a browser must be started with to take the same way as a session. It reads the system's settings by itself. */
export function browserProxySwitches(config: ProxyConfig): string[] {
  if (config.mode === 'system') return []
  if (config.mode === 'direct') return ['--no-proxy-server']
  const server = parseProxyServer(config.proxyRules)
  if (!server) throw new Error('The proxy server is not a valid address.')
  const bypassRules = config.proxyBypassRules ? [`--proxy-bypass-list=${config.proxyBypassRules}`] : []
  return [`--proxy-server=${server.protocol}//${server.hostname}:${proxyPort(server)}`, ...bypassRules]
}

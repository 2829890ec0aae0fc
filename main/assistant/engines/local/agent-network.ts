import type { ProxySettings } from '#bridge/proxy-settings'
import { parseProxyList, proxyPort } from '../../../platform/network'
import type { AgentNetwork } from '../../engine-contract'

const LOOPBACK_NAMES = ['localhost', '127.0.0.1', '::1']
const PROXY_VARIABLES = ['HTTP_PROXY', 'HTTPS_PROXY', 'ALL_PROXY', 'http_proxy', 'https_proxy', 'all_proxy']

/** The proxy that the studio itself would use for the target. Nothing when the system decides and no target is known. */
export async function resolveAgentNetwork(
  { mode, proxyRules, proxyBypassRules: noProxy }: Pick<ProxySettings, 'mode' | 'proxyRules' | 'proxyBypassRules'>,
  targetUrl: string | undefined,
  resolveProxy: (url: string) => Promise<string>,
): Promise<AgentNetwork | undefined> {
  if (mode === 'fixed_servers') {
    if (!proxyRules) throw new Error('AGENT_NETWORK_FAILED')
    return { proxyUrl: proxyRules, noProxy }
  }
  if (!targetUrl) return undefined
  const servers = parseProxyList(await resolveProxy(targetUrl).catch(() => ''))
  const server = servers.find((candidate) => !candidate?.username && !candidate?.password)
  if (server === undefined) throw new Error('AGENT_NETWORK_FAILED')
  return server ? { proxyUrl: `${server.protocol}//${server.hostname}:${proxyPort(server)}`, noProxy } : { noProxy }
}

/** The gateway is on this machine, so loopback never goes through a proxy. */
export function agentNetworkEnvironment(network: AgentNetwork | undefined, env = process.env): Record<string, string> {
  const rules = (network ? network.noProxy : env.NO_PROXY || env.no_proxy) ?? ''
  const hosts = rules.split(/[,;]/).map((host) => host.trim())
  const bypassed = [...new Set([...LOOPBACK_NAMES, ...hosts])].filter((host) => host && host !== '<local>').join(',')
  // With "h" the proxy resolves the names, too.
  const proxy = network?.proxyUrl?.replace(/^socks5?:\/\//, 'socks5h://') ?? ''
  return { NO_PROXY: bypassed, no_proxy: bypassed, ...(network && Object.fromEntries(PROXY_VARIABLES.map((name) => [name, proxy]))) }
}

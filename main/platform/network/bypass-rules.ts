import { BlockList, isIP } from 'node:net'

/**
 * Whether an address is reached without a proxy. The rules are those that browsers take, separated by ";" or ",": hosts with
 * "*", ".domain", "host:port", "scheme://host", addresses and networks such as "10.0.0.0/8", and "<local>" for all names
 * without a dot. This machine itself is always reached directly.
 */
export function isBypassed(url: URL, rules: string): boolean {
  const host = url.hostname.replace(/^\[(.*)\]$/, '$1').toLowerCase()
  if (host === 'localhost' || host.endsWith('.localhost') || contains(THIS_MACHINE, host)) return true
  const entries = rules
    .toLowerCase()
    .split(/[;,\s]+/)
    .filter(Boolean)
  return entries.some((entry) => matches(entry, url, host))
}

/** Lists outside of browsers name a domain and mean its subdomains too. */
export function withSubdomains(hosts: readonly string[]): string {
  return hosts
    .map((host) => host.trim())
    .filter(Boolean)
    .flatMap((host) => (/^[.*[]/.test(host) || isIP(host.replace(/\/\d+$/, '')) ? [host] : [host, `.${host}`]))
    .join(';')
}

const THIS_MACHINE = new BlockList()
THIS_MACHINE.addSubnet('127.0.0.0', 8, 'ipv4')
THIS_MACHINE.addSubnet('169.254.0.0', 16, 'ipv4')
THIS_MACHINE.addAddress('::1', 'ipv6')
THIS_MACHINE.addSubnet('fe80::', 10, 'ipv6')

function matches(entry: string, url: URL, host: string): boolean {
  if (entry === '<local>') return !host.includes('.') && !isIP(host)
  const network = networkOf(entry)
  if (network) return contains(network, host)
  const [, scheme, pattern = '', port] = /^(?:([a-z][a-z0-9+.-]*):\/\/)?(.*?)(?::(\d+))?$/.exec(entry) ?? []
  if (scheme && url.protocol !== `${scheme}:`) return false
  if (port && (url.port || DEFAULT_PORTS[url.protocol]) !== port) return false
  const parts = pattern.replace(/^\./, '*.').replace(/[[\]]/g, '').split('*')
  return new RegExp(`^${parts.map(escapeForRegExp).join('.*')}$`).test(host)
}

const DEFAULT_PORTS: Record<string, string> = { 'http:': '80', 'ws:': '80', 'https:': '443', 'wss:': '443' }

function networkOf(entry: string): BlockList | null {
  const [address = '', prefix] = entry.replace(/[[\]]/g, '').split('/')
  const version = isIP(address)
  if (!version) return null
  const family = version === 6 ? 'ipv6' : 'ipv4'
  const length = Number(prefix ?? (version === 6 ? 128 : 32))
  const network = new BlockList()
  if (length <= (version === 6 ? 128 : 32)) network.addSubnet(address, length, family)
  return network
}

function contains(network: BlockList, host: string): boolean {
  const version = isIP(host)
  return version !== 0 && network.check(host, version === 6 ? 'ipv6' : 'ipv4')
}

function escapeForRegExp(text: string): string {
  return text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')
}

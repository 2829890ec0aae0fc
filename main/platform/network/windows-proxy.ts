import { join } from 'node:path'
import { runProgram } from '../programs'
import type { SystemProxy } from './system-proxy'

const INTERNET_SETTINGS = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings'

export async function readWindowsProxy(): Promise<SystemProxy> {
  const reg = join(process.env.SystemRoot ?? 'C:\\Windows', 'System32', 'reg.exe')
  const { stdout } = await runProgram(reg, ['query', INTERNET_SETTINGS], { limitMs: 5000 })
  return parseInternetSettings(stdout)
}

/** Lines such as `    ProxyServer    REG_SZ    proxy.lan:8080`. */
export function parseInternetSettings(text: string): SystemProxy {
  const value = (name: string) => new RegExp(`^\\s*${name}\\s+REG_\\w+\\s+(.+?)\\s*$`, 'm').exec(text)?.[1]
  if (value('AutoConfigURL')) return { scriptUrl: value('AutoConfigURL') }
  const servers = value('ProxyServer')
  if (Number(value('ProxyEnable') ?? 0) === 0 || !servers) return {}
  const bypassRules = value('ProxyOverride')
  if (!servers.includes('=')) return { other: servers, bypassRules }
  const byScheme = Object.fromEntries(servers.split(';').map((entry) => entry.trim().split('=')))
  const socks: string | undefined = byScheme.socks
  // Windows means version 4 of the protocol.
  return { http: byScheme.http, https: byScheme.https, other: socks && (socks.includes('://') ? socks : `socks4://${socks}`), bypassRules }
}

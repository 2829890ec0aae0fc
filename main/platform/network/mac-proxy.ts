import { runProgram } from '../programs'
import type { SystemProxy } from './system-proxy'

export async function readMacProxy(): Promise<SystemProxy> {
  const { stdout } = await runProgram('/usr/sbin/scutil', ['--proxy'], { limitMs: 5000 })
  return parseScutilProxy(stdout)
}

/** Lines such as `HTTPProxy : proxy.lan`, and a list of exceptions with numbered lines. */
export function parseScutilProxy(text: string): SystemProxy {
  const value = (key: string) => new RegExp(`^\\s*${key} : (.+)$`, 'm').exec(text)?.[1]
  const server = (kind: string, scheme: string) =>
    value(`${kind}Enable`) === '1' && value(`${kind}Proxy`) ? `${scheme}://${value(`${kind}Proxy`)}:${value(`${kind}Port`)}` : undefined
  if (value('ProxyAutoConfigEnable') === '1') return { scriptUrl: value('ProxyAutoConfigURLString') }
  const exceptions = /ExceptionsList : <array> \{([^}]*)\}/.exec(text)?.[1] ?? ''
  const rules = [...exceptions.matchAll(/^\s*\d+ : (.+)$/gm)].map(([, rule]) => rule!)
  if (value('ExcludeSimpleHostnames') === '1') rules.push('<local>')
  return { http: server('HTTP', 'http'), https: server('HTTPS', 'http'), other: server('SOCKS', 'socks5'), bypassRules: rules.join(';') }
}

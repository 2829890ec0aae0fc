import { readFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { findProgram, runProgram } from '../programs'
import { withSubdomains } from './bypass-rules'
import type { SystemProxy } from './system-proxy'

/** The settings of the desktop where it has some, else those of the environment, as browsers do. */
export async function readLinuxProxy(env: NodeJS.ProcessEnv = process.env): Promise<SystemProxy> {
  const desktop = env.XDG_CURRENT_DESKTOP ?? ''
  if (/\bKDE\b/i.test(desktop)) {
    const file = join(env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'kioslaverc')
    return parseKdeSettings(await readFile(file, 'utf8').catch(() => ''), env)
  }
  const gsettings = /GNOME|Unity|Cinnamon|Pantheon|Budgie|MATE|Deepin|UKUI/i.test(desktop) ? findProgram('gsettings') : null
  if (gsettings) {
    const settings = await runProgram(gsettings, ['list-recursively', 'org.gnome.system.proxy'], { limitMs: 5000 })
    if (settings.code === 0) return parseGnomeSettings(settings.stdout)
  }
  return proxyOfEnvironment(env)
}

export function proxyOfEnvironment(env: NodeJS.ProcessEnv): SystemProxy {
  const value = (name: string) => env[name] || env[name.toUpperCase()]
  return {
    http: value('http_proxy'),
    https: value('https_proxy'),
    other: value('all_proxy'),
    bypassRules: withSubdomains((value('no_proxy') ?? '').split(',')),
  }
}

/** Lines such as `org.gnome.system.proxy.http host 'proxy.lan'`. */
export function parseGnomeSettings(text: string): SystemProxy {
  const values = new Map<string, string>()
  for (const line of text.split('\n')) {
    const [, key, value] = /^org\.gnome\.system\.proxy(\S*\s\S+)\s(.*)$/.exec(line) ?? []
    if (key) values.set(key.trim(), value!.replace(/^'(.*)'$/, '$1'))
  }
  const server = (kind: string, scheme: string) => {
    const host = values.get(`.${kind} host`)
    const port = values.get(`.${kind} port`)
    return host && port !== '0' ? `${scheme}://${host}:${port}` : undefined
  }
  if (values.get('mode') === 'auto') return { scriptUrl: values.get('autoconfig-url') || undefined }
  if (values.get('mode') !== 'manual') return {}
  const ignored = [...(values.get('ignore-hosts') ?? '').matchAll(/'([^']+)'/g)].map(([, host]) => host!)
  return {
    http: server('http', 'http'),
    https: server('https', 'http'),
    other: server('socks', 'socks5'),
    bypassRules: withSubdomains(ignored),
  }
}

/** An INI file whose group "Proxy Settings" holds servers such as `httpProxy=http://proxy.lan 8080`. */
export function parseKdeSettings(text: string, env: NodeJS.ProcessEnv): SystemProxy {
  const group = /^\[Proxy Settings\].*\n([^[]*)/m.exec(text)?.[1] ?? ''
  const value = (key: string) => new RegExp(`^${key}(?:\\[\\$\\w+\\])?=(.+)$`, 'm').exec(group)?.[1]?.trim()
  const server = (key: string) => value(key)?.replace(/\s+(\d+)$/, ':$1')
  switch (value('ProxyType')) {
    case '1':
      return {
        http: server('httpProxy'),
        https: server('httpsProxy'),
        other: server('socksProxy'),
        bypassRules: withSubdomains((value('NoProxyFor') ?? '').split(',')),
      }
    case '2':
      return { scriptUrl: value('Proxy Config Script') }
    case '4':
      return proxyOfEnvironment(env)
    default:
      return {}
  }
}

import { request } from './method'

/** How the program reaches the network. */
export interface ProxySettings {
  /** `system`: as the operating system is set up. `fixed_servers`: through the server in `proxyRules`. */
  mode: 'system' | 'fixed_servers'
  /** Such as `socks5://127.0.0.1:1080`. Only with fixed servers. */
  proxyRules?: string
  /** Host patterns that are reached without a proxy, joined by ";". */
  proxyBypassRules: string
  /** `manual`: the user has saved it. `environment`: from the variable `sourceName`. `system`: nothing is set. */
  source: 'manual' | 'environment' | 'system'
  sourceName?: string
  /** When the user last saved it. */
  updatedAt: string | null
}

export type ProxySettingsInput =
  { mode: 'system'; proxyBypassRules?: string } | { mode: 'fixed_servers'; proxyRules: string; proxyBypassRules?: string }

export const proxySettings = {
  getProxy: request<() => Promise<ProxySettings>>(),
  /** Answers once the settings are saved and in use. */
  setProxy: request<(input: ProxySettingsInput) => Promise<ProxySettings>>(),
}

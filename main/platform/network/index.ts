export { isBypassed, withSubdomains } from './bypass-rules'
export type { NetworkSession } from './network-session'
export { NetworkSessions } from './network-sessions'
export type { ProxyConfig } from './proxy-choice'

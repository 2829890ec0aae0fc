import { readLinuxProxy } from './linux-proxy'
import { readMacProxy } from './mac-proxy'
import { readWindowsProxy } from './windows-proxy'

/** The proxy settings of the operating system. */
export interface SystemProxy {
  /** Address of a script that chooses a proxy for each address. It wins over the servers. */
  scriptUrl?: string
  /** Serves plain addresses. */
  http?: string
  /** Serves secure addresses. */
  https?: string
  /** Serves all addresses without a server of their own. */
  other?: string
  bypassRules?: string
}

export function readSystemProxy(): Promise<SystemProxy> {
  if (process.platform === 'darwin') return readMacProxy()
  if (process.platform === 'win32') return readWindowsProxy()
  return readLinuxProxy()
}

import { networkInterfaces } from 'node:os'

/** Asking the system takes milliseconds, and every running request asks four times a second. */
const KEPT_MS = 200

let last = { until: 0, online: true }

/** Whether the computer is on any network. It says nothing of whether that leads anywhere. */
export function isOnline(): boolean {
  const now = performance.now()
  if (now >= last.until) last = { until: now + KEPT_MS, online: hasNetworkInterface() }
  return last.online
}

function hasNetworkInterface(): boolean {
  try {
    return Object.values(networkInterfaces()).some((addresses) => addresses?.some(({ internal }) => !internal))
  } catch {
    // Some sandboxes don't tell. The request itself will.
    return true
  }
}

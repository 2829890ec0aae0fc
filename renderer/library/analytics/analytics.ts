import { AnalyticsClient } from './analytics-client'
import type { AnalyticsEvents } from './analytics-events'

/** Both are settings of the build. Without them nothing is ever sent. */
export interface AnalyticsSettings {
  projectToken?: string | undefined
  address?: string | undefined
}

const BUILD_SETTINGS: AnalyticsSettings = {
  projectToken: import.meta.env.VITE_ANALYTICS_PROJECT_TOKEN,
  address: import.meta.env.VITE_ANALYTICS_ADDRESS,
}

let client: AnalyticsClient | null = null

/** Answers whether usage is reported. Calling it again changes nothing. */
export function initializeAnalytics({ projectToken, address }: AnalyticsSettings = BUILD_SETTINGS): boolean {
  if (client) return true
  const token = projectToken?.trim()
  const endpoint = eventAddress(address)
  if (!token || !endpoint || navigator.doNotTrack === '1') return false
  client = new AnalyticsClient({ projectToken: token, endpoint })
  captureAnalyticsEvent('app opened', { runtime: window.tovan ? 'desktop' : 'browser_preview', environment: 'production' })
  return true
}

/** To be called after the thing has succeeded. It never fails. */
export function captureAnalyticsEvent<Name extends keyof AnalyticsEvents>(name: Name, properties: AnalyticsEvents[Name]): void {
  client?.capture(name, properties)
}

/** Takes the signed-in user's id, or null. */
export function syncAnalyticsIdentity(userId: string | null): void {
  client?.identify(userId)
}

function eventAddress(setting = ''): string | null {
  const address = setting.trim().replace(/\/+$/, '')
  return URL.canParse(address) && new URL(address).protocol === 'https:' ? `${address}/capture/` : null
}

import { clamp } from '#schema/record-reading'
import type { ActiveClientBanners, ClientBanner } from './cloud-api'

export const ROTATION_INTERVAL_MS = 5000
/** However short a cover's address lasts, the list isn't asked for more often. */
const REFRESH_FLOOR_MS = 30_000
/** A timer that is set for longer rings at once. */
const LONGEST_TIMER_MS = 2 ** 31 - 1
/** The list is asked for again this long before the address of a cover stops working. */
const SIGNED_URL_REFRESH_LEAD_MS = 30_000
export const FAILED_COVER_RETRY_MS = 60_000
export const SWIPE_DISTANCE_PX = 48

/** What a failed cover is remembered by: a changed banner gets a new chance at once. */
export const revisionKey = ({ id, revision }: Pick<ClientBanner, 'id' | 'revision'>) => `${id}:${revision}`

/** Null when nothing has to be asked for again. */
export function nextRefreshDelay({ banners, next_refresh_at, server_time }: ActiveClientBanners): number | null {
  const due = [
    ...banners.map(({ cover_url_expires_at }) => Date.parse(cover_url_expires_at) - SIGNED_URL_REFRESH_LEAD_MS),
    Date.parse(next_refresh_at ?? ''),
  ].filter((time) => !Number.isNaN(time))
  if (due.length === 0) return null
  // The service's clock counts, since the times are its own.
  const now = Date.parse(server_time)
  return clamp(Math.min(...due) - (Number.isNaN(now) ? Date.now() : now), REFRESH_FLOOR_MS, LONGEST_TIMER_MS)
}

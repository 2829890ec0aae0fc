/*
 * Turns what is known of the program's update into one notice with a version and a percentage that
 * is fit to show. `offeredUpdate` first settles whether there is a different version to speak of;
 * then `noticeOf` chooses among conditions that may hold at once, the first match winning.
 */
import type { DesktopUpdate } from './desktop-update-context'

/** The most urgent thing to say about an update; the names are those of its texts. */
export type UpdateNotice = 'downloading' | 'installing' | 'preparing' | 'failed' | 'ready' | 'available'

export interface OfferedUpdate {
  notice: UpdateNotice
  version: string
  /** 0 to 100. */
  percent: number
}

/** Null while there is nothing to tell. */
export function offeredUpdate(update: Pick<DesktopUpdate, 'state' | 'checking' | 'actionError'> | null): OfferedUpdate | null {
  if (!update?.state) return null
  const { state } = update
  if (!state.installationSupported || !state.availableVersion || state.availableVersion === state.currentVersion) return null
  // Unknown progress counts as 0, 99.6 becomes 100, and 104 is cut to 100.
  const percent = Math.round(Math.min(100, Math.max(0, state.progressPercent ?? 0)))
  return { notice: noticeOf(state, update), version: state.availableVersion, percent }
}

function noticeOf(
  { status, errorCode }: NonNullable<DesktopUpdate['state']>,
  { checking, actionError }: Pick<DesktopUpdate, 'checking' | 'actionError'>,
): UpdateNotice {
  if (status === 'downloading') return 'downloading'
  if (status === 'preparing-install' || status === 'install-pending-verification') return 'installing'
  // A running check comes before the failures, so an earlier error isn't shown while the user
  // tries again.
  if (checking) return 'preparing'
  // The error code of a cancelled download doesn't count as a failure, but a failed action does,
  // whatever the status.
  if (actionError || (errorCode && status !== 'download-cancelled')) return 'failed'
  return status === 'downloaded' || status === 'install-blocked' ? 'ready' : 'available'
}

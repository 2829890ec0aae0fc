import { type ReactNode, useEffect, useState, useSyncExternalStore } from 'react'
import { type DesktopUpdate, DesktopUpdateContext, useOptionalDesktopUpdate } from '../../library/desktop-update/desktop-update-context'
import { DesktopUpdateSession } from './desktop-update-session'

/** Saving before an installation is not its concern: an open canvas sees to that itself. */
export function DesktopUpdateProvider({ children }: { children: ReactNode }) {
  const [session] = useState(() => new DesktopUpdateSession(window.tovan?.updates))
  const update = useSyncExternalStore(session.subscribe, session.getView)
  useEffect(() => session.start(), [session])
  return <DesktopUpdateContext value={update}>{children}</DesktopUpdateContext>
}

export function useDesktopUpdate(): DesktopUpdate {
  const update = useOptionalDesktopUpdate()
  if (!update) throw new Error('useDesktopUpdate must be used inside DesktopUpdateProvider.')
  return update
}

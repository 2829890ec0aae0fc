import { createContext, useContext } from 'react'
import type { DesktopUpdateState } from '#bridge/updates'
import type { MessageKey } from '../../foundation/texts/messages'

/** What the page knows of the program's update, and can do about it. */
export interface DesktopUpdate {
  /** Null until it is known. */
  state: DesktopUpdateState | null
  /** The text about the last action that failed. */
  actionError: MessageKey | null
  /** The user or the program itself is looking for an update. */
  checking: boolean
  busy: boolean
  check: () => Promise<void>
  download: () => Promise<void>
  install: () => Promise<void>
  cancelDownload: () => Promise<void>
  openInstaller: () => Promise<void>
}

export const DesktopUpdateContext = createContext<DesktopUpdate | null>(null)

export const useOptionalDesktopUpdate = (): DesktopUpdate | null => useContext(DesktopUpdateContext)

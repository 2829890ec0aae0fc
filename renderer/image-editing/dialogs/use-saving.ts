import { useRef, useState } from 'react'
import { useI18n } from '../../foundation/texts/i18n'
import { describeEditFailure, reportEditFailure } from '../edit-failure'
import type { EditSubject, SaveMode } from '../edited-node'

export interface EditDialogProps {
  subject: EditSubject
  onClose: () => void
}

export interface Saving {
  busyMode: SaveMode | null
  /** Of the last try, for a dialog that shows it itself. */
  error: string
  save: (mode: SaveMode) => void
  close: () => void
}

/** Busy from the press on, so that a double click can't order twice. With a title, a failure is told in a notice. */
export function useSaving(commit: (mode: SaveMode) => Promise<unknown>, onClose: () => void, failureTitle?: (mode: SaveMode) => string) {
  const { t } = useI18n()
  const isSaving = useRef(false)
  const [busyMode, setBusyMode] = useState<SaveMode | null>(null)
  const [error, setError] = useState('')

  async function save(mode: SaveMode) {
    if (isSaving.current) return
    isSaving.current = true
    setBusyMode(mode)
    setError('')
    try {
      await commit(mode)
      onClose()
    } catch (cause) {
      if (failureTitle) reportEditFailure(cause, t, 'image edit', failureTitle(mode))
      else setError(describeEditFailure(cause, t))
      isSaving.current = false
      setBusyMode(null)
    }
  }

  return { busyMode, error, save: (mode) => void save(mode), close: () => !isSaving.current && onClose() } satisfies Saving
}

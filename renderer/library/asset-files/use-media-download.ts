/*
 * Gives a component a download function and a flag that is true while it runs. The outcome is told
 * by toasts, and a failure is also logged, so the caller gets neither a result nor the download's
 * error.
 */
import { useState } from 'react'
import { localizeUserError } from '../../foundation/errors'
import { useI18n } from '../../foundation/texts/i18n'
import { appToast } from '../../foundation/toasts'
import { offerSavedFile } from '../exported-file'
import { downloadGeneratedMedia, type MediaDownload } from './download-media'

/** Saves media where the user wants it, and says how that went. */
export function useMediaDownload() {
  const { t } = useI18n()
  const [isDownloading, setDownloading] = useState(false)

  async function download(media: MediaDownload) {
    setDownloading(true)
    try {
      const result = await downloadGeneratedMedia(media)
      // The user closed the save dialog, which calls for no toast. The `finally` below still
      // clears the flag.
      if (result.status === 'canceled') return
      // With cancellation ruled out, the result has a path to show and to offer.
      const { filePath } = result
      appToast.success(t('canvas.nodeTopBar.downloadSuccess'), { description: filePath, ...offerSavedFile(filePath, t) })
    } catch (error) {
      console.error('[TovanStudio] Media could not be saved.', error)
      const description = localizeUserError(error, t, 'common.errors.downloadFailed')
      appToast.errorFrom(error, t('canvas.nodeTopBar.downloadFailed'), { description })
    } finally {
      setDownloading(false)
    }
  }

  return { isDownloading, download }
}

/*
 * Gives a component the number of media files in the selected group, a function that exports them
 * through the local store, and whether that export is running. The function checks group and files
 * first, marks the group as being packaged, waits for the export and reports the outcome in a
 * toast.
 */
import { useState } from 'react'
import { localizeUserError } from '../../foundation/errors'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { useI18n } from '../../foundation/texts/i18n'
import { appToast } from '../../foundation/toasts'
import { offerSavedFile } from '../../library/exported-file'
import { localStore } from '../../library/local-store'
import { useCanvasEditor, useEditorState } from '../editor/editor-context'
import { getSelectedGroup } from '../editor/editor-selectors'
import { collectGroupMediaPackageItems } from '../group-media-package'

/** Saves the images and videos of the selected group in one file, one group at a time. */
export function useGroupPackageDownload() {
  const { t } = useI18n()
  const editor = useCanvasEditor()
  const [packagingGroupId, setPackagingGroupId] = useState<string | null>(null)
  const selectedGroupId = useEditorState((state) => state.selectedGroupId)
  const itemCount = useEditorState((state) => collectGroupMediaPackageItems(getSelectedGroup(state), state.document.windows).length)

  async function downloadSelectedGroupPackage() {
    // Read at the time of the call, so the export takes the current selection and document rather
    // than those of the last render.
    const group = getSelectedGroup(editor.get())
    const items = collectGroupMediaPackageItems(group, editor.documentRef.current.windows)
    // A running export of any group blocks another one, even if the selection has changed
    // meanwhile.
    if (!group || items.length === 0 || packagingGroupId) return
    const store = localStore()
    if (!store) {
      appToast.error(t('canvas.groups.packageFailed'), { description: t('canvas.groups.packageDesktopRequired') })
      return
    }
    setPackagingGroupId(group.id)
    try {
      const result = await store.exportMediaPackage({ fileName: group.title, items })
      // Any other status ends without a message; only a thrown error is reported as a failure.
      if (result.status === 'exported') {
        const message = interpolateMessage(t('canvas.groups.packageSuccess'), { count: result.itemCount })
        appToast.success(message, { description: result.filePath, ...offerSavedFile(result.filePath, t) })
      }
    } catch (error) {
      console.error('[TovanStudio][canvas] media package download failed', error)
      appToast.errorFrom(error, t('canvas.groups.packageFailed'), {
        description: localizeUserError(error, t, 'common.errors.downloadFailed'),
      })
    }
    // Reached after success and failure alike, because the catch block does not rethrow.
    setPackagingGroupId(null)
  }

  // The null check matters when no group is selected and nothing is being packaged: both ids are
  // then null and would count as equal.
  return { itemCount, isDownloading: packagingGroupId !== null && packagingGroupId === selectedGroupId, downloadSelectedGroupPackage }
}

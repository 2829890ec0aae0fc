import { useState } from 'react'
import { isOneOf } from '#schema/record-reading'
import { useI18n } from '../../foundation/texts/i18n'
import { appToast } from '../../foundation/toasts'
import { localStore } from '../../library/local-store'
import type { ImportedNovelDocument } from './text-node-patches'

const WARNINGS = [
  ['pdf_layout_not_preserved', 'pdfLayoutWarning'],
  ['doc_layout_not_preserved', 'docLayoutWarning'],
  ['docx_layout_not_preserved', 'docxLayoutWarning'],
] as const

/** Lets the user choose a story on the disk, and tells how that went. */
export function useNovelDocumentImport(onImported: (document: ImportedNovelDocument) => void) {
  const { t } = useI18n()
  const [importing, setImporting] = useState(false)

  async function importDocument() {
    const store = localStore()
    if (!store) {
      appToast.error(t('canvas.nodeCards.textImport.errors.read_failed'))
      return
    }
    setImporting(true)
    try {
      const answer = await store.importNovelDocument()
      if (answer.status === 'canceled') return
      if (answer.status === 'failed') {
        appToast.error(t(`canvas.nodeCards.textImport.errors.${answer.errorCode}`))
        return
      }
      onImported(answer.document)
      appToast.success(t('canvas.nodeCards.textImport.success'))
      for (const [warning, key] of WARNINGS) {
        if (isOneOf(answer.document.warnings, warning)) appToast.info(t(`canvas.nodeCards.textImport.${key}`))
      }
    } catch (error) {
      console.error('[TovanStudio][canvas] import novel document failed', error)
      appToast.errorFrom(error, t('canvas.nodeCards.textImport.errors.read_failed'))
    } finally {
      setImporting(false)
    }
  }

  return { importing, importDocument: () => void importDocument() }
}

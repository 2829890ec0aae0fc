/*
 * Runs the import of a document as one flow: ask if text would be lost, let the store read the
 * file, hand over the result and report it in toasts. Callers start with requestImport, and
 * confirmImport continues once the user has agreed.
 */
import { useState } from 'react'
import { isOneOf } from '#schema/record-reading'
import { useI18n } from '../../foundation/texts/i18n'
import { appToast } from '../../foundation/toasts'
import { localStore } from '../../library/local-store'
import type { ImportedNovelDocument } from './text-node-patches'
import { useCanvasEditor } from '../../workbench/editor/editor-context'

/**
 * Pairs a warning of the import with the key of its message. Warnings that are not listed here are
 * passed over silently.
 */
const WARNINGS = [
  ['pdf_layout_not_preserved', 'pdfLayoutWarning'],
  ['doc_layout_not_preserved', 'docLayoutWarning'],
  ['docx_layout_not_preserved', 'docxLayoutWarning'],
] as const

interface NovelDocumentImport {
  /** The user is asked before it is replaced. */
  hasText: boolean
  onImported: (document: ImportedNovelDocument) => void
}

/** Lets the user choose a story on the disk, and tells how that went. */
export function useNovelDocumentImport({ hasText, onImported }: NovelDocumentImport) {
  const editor = useCanvasEditor()
  const { t } = useI18n()
  const [importing, setImporting] = useState(false)
  const [replaceOpen, setReplaceOpen] = useState(false)

  async function importDocument() {
    const store = localStore()
    if (!store) {
      appToast.error(t('canvas.nodeCards.textImport.errors.read_failed'))
      return
    }
    setReplaceOpen(false)
    setImporting(true)
    try {
      const answer = await store.importNovelDocument()
      // The editor may have been closed while the user was choosing a file. Then nothing is
      // written or announced.
      if (answer.status === 'canceled' || !editor.isOpen()) return
      if (answer.status === 'failed') {
        appToast.error(t(`canvas.nodeCards.textImport.errors.${answer.errorCode}`))
        return
      }
      // An error thrown in here also ends in the catch below, so success is announced after the
      // document has been taken over.
      onImported(answer.document)
      appToast.success(t('canvas.nodeCards.textImport.success'))
      for (const [warning, key] of WARNINGS) {
        if (isOneOf(answer.document.warnings, warning)) appToast.info(t(`canvas.nodeCards.textImport.${key}`))
      }
    } catch (error) {
      console.error('[TovanStudio][canvas] import novel document failed', error)
      if (editor.isOpen()) appToast.errorFrom(error, t('canvas.nodeCards.textImport.errors.read_failed'))
    } finally {
      // Runs after the early returns too, so cancelling also ends the loading state.
      setImporting(false)
    }
  }

  const confirmImport = () => void importDocument()
  return { importing, replaceOpen, setReplaceOpen, confirmImport, requestImport: hasText ? () => setReplaceOpen(true) : confirmImport }
}

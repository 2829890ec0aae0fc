import { Download, FileSpreadsheet, Upload } from 'lucide-react'
import { useRef, useState } from 'react'
import { Button } from '../../foundation/controls'
import { localizeUserError } from '../../foundation/errors'
import { useI18n } from '../../foundation/texts/i18n'
import { appToast } from '../../foundation/toasts'
import { useCanvasEditor } from '../../workbench/editor/editor-context'
import { formatSpreadsheetImportError } from './import-error-text'
import { spreadsheetImport } from './spreadsheet-import'

interface ScriptImportEntryProps {
  windowId: string
  onError: (detail: string, summary: string) => void
  /** The background job has the node now, and there is nothing to look at until it is done. */
  onJobStarted: () => void
}

const ACCEPTED = '.xlsx,.csv,application/vnd.openxmlformats-officedocument.spreadsheetml.sheet,text/csv'

/** What the storyboard of a node without a script offers. */
export function ScriptImportEntry({ windowId, onError, onJobStarted }: ScriptImportEntryProps) {
  const { t } = useI18n()
  const editor = useCanvasEditor()
  const chooser = useRef<HTMLInputElement>(null)
  const [isImporting, setImporting] = useState(false)
  const [isSaving, setSaving] = useState(false)

  async function importFile(file: File) {
    setImporting(true)
    try {
      if ((await spreadsheetImport(editor).open(file, { windowId })) === 'started') onJobStarted()
    } catch (error) {
      onError(formatSpreadsheetImportError(error, t), t('canvas.scriptDialog.notices.importFailed'))
    } finally {
      setImporting(false)
    }
  }

  async function saveTemplate() {
    setSaving(true)
    try {
      const result = await window.tovan?.system.saveStoryboardTemplate()
      if (!result) throw new Error(t('canvas.scriptDialog.spreadsheet.downloadFailed'))
      if (result.status === 'saved') appToast.success(t('canvas.scriptDialog.spreadsheet.downloadSuccess'))
    } catch (error) {
      onError(
        localizeUserError(error, t, 'canvas.scriptDialog.spreadsheet.downloadFailed'),
        t('canvas.scriptDialog.notices.downloadFailed'),
      )
    } finally {
      setSaving(false)
    }
  }

  return (
    <div className="grid min-h-0 flex-1 place-content-center justify-items-center gap-3 p-8 text-center">
      <FileSpreadsheet size={40} strokeWidth={1.5} className="text-fg-muted" />
      <h3 className="text-lg font-semibold">{t('canvas.scriptDialog.spreadsheet.title')}</h3>
      <p className="max-w-md text-sm text-fg-secondary">{t('canvas.scriptDialog.spreadsheet.description')}</p>
      <div className="mt-2 flex gap-2">
        <Button iconLeft={<Upload size={16} />} loading={isImporting} onClick={() => chooser.current?.click()}>
          {t('canvas.scriptDialog.spreadsheet.upload')}
        </Button>
        <Button variant="secondary" iconLeft={<Download size={16} />} loading={isSaving} onClick={() => void saveTemplate()}>
          {t('canvas.scriptDialog.spreadsheet.downloadTemplate')}
        </Button>
      </div>
      <p className="text-xs text-fg-muted">{t('canvas.scriptDialog.spreadsheet.formatHint')}</p>
      <input
        ref={chooser}
        type="file"
        accept={ACCEPTED}
        hidden
        onChange={({ currentTarget }) => {
          const file = currentTarget.files?.[0]
          // Or the same file could not be chosen twice.
          currentTarget.value = ''
          if (file) void importFile(file)
        }}
      />
    </div>
  )
}

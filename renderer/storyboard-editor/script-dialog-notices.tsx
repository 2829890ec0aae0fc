import { useEffect } from 'react'
import { TEXT_ORDERED_ELSEWHERE } from '#schema/canvas/generation-state/index'
import type { ScriptData } from '#schema/canvas/node-data'
import { resolveGeneratedScriptEditorialShots } from '#schema/production/shots/editorial-shots'
import { localizeGenerationError } from '../foundation/errors'
import { useI18n } from '../foundation/texts/i18n'
import { CardNotice } from '../library/collections/card-notice'
import { useCanvasEditor } from '../workbench/editor/editor-context'
import type { ScriptWorkspace } from '../workbench/node-types/module-definition'
import { operationNotice } from './operation-notice'
import { useDialogText } from './use-dialog-text'

const OPERATION_NOTICE_MS = 10_000

/** What the footer says about the node as a whole. */
export function ScriptDialogNotices({ data, workspace }: { data: ScriptData; workspace: ScriptWorkspace }) {
  const { t } = useI18n()
  const text = useDialogText()
  const editor = useCanvasEditor()
  const notice = operationNotice.useValue()
  useEffect(() => {
    if (!notice) return
    const timer = setTimeout(() => operationNotice.set(editor, null), OPERATION_NOTICE_MS)
    return () => clearTimeout(timer)
  }, [editor, notice])

  const { script, error, spreadsheetImportJob: job } = data
  const isElsewhere = error === TEXT_ORDERED_ELSEWHERE
  const reason = error && (isElsewhere || !script) && localizeGenerationError(error, data.generationErrorCode, t)
  const audit = workspace === 'assets' ? data.spreadsheetAssetAuditStatus : undefined
  return (
    <>
      {notice && <CardNotice tone="danger" {...notice} />}
      {reason && isElsewhere && <CardNotice summary={reason} />}
      {reason && !isElsewhere && <CardNotice tone="danger" summary={text('notices.storyboardFailed')} detail={reason} />}
      {job?.status === 'failed' && (
        <CardNotice
          tone="danger"
          summary={text(job.restartRequired ? 'notices.restartRequired' : 'notices.importInterrupted')}
          detail={text(job.restartRequired ? 'spreadsheet.background.restartRequired' : 'spreadsheet.background.failed')}
        />
      )}
      {script && audit === 'processing' && (
        <CardNotice
          summary={text('notices.assetAuditProcessing')}
          detail={text('spreadsheet.audit.processingWithCount', {
            count: data.spreadsheetAssetAuditShotCount ?? resolveGeneratedScriptEditorialShots(script).length,
          })}
        />
      )}
      {script && audit === 'failed' && (
        <CardNotice
          tone="danger"
          summary={text('notices.assetAuditFailed')}
          detail={data.spreadsheetAssetAuditError || text('spreadsheet.errors.assetAuditFailed')}
        />
      )}
    </>
  )
}

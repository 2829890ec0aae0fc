import { useMemo, useState } from 'react'
import { indexWindows } from '#schema/canvas/canvas-index'
import { asNode } from '#schema/canvas/node-data'
import { getScriptWorkflowActionState } from '#interface-rules/script-state/index'
import { Button } from '../foundation/controls'
import { Dialog, DialogTitle, FullscreenDialogContent } from '../foundation/overlays'
import { useI18n } from '../foundation/texts/i18n'
import { useScriptAssetPreparationActive } from '../script-workflows/assets/preparation-registry'
import { useShotsToCompose } from '../script-workflows/prompts/use-prompts-price'
import { assetAudit, ScriptImportEntry, spreadsheetImport } from '../script-workflows/spreadsheet-import'
import { isCanvasEditableTarget, OPEN_SURFACE } from '../workbench/clipboard/is-canvas-editable-event'
import { useCanvasEditor, useEditorState } from '../workbench/editor/editor-context'
import { useScreenUndo } from '../workbench/keyboard/use-screen-undo'
import type { ScriptWorkspace } from '../workbench/node-types/module-definition'
import { ScriptAssetsWorkspace } from './assets/script-assets-workspace'
import { reportOperationError } from './operation-notice'
import { ScriptBatchButton } from './script-batch-button'
import { ScriptDialogFooter } from './script-dialog-footer'
import { ScriptDialogHeader } from './script-dialog-header'
import { ScriptDialogNotices } from './script-dialog-notices'
import { scriptDialog } from './script-dialog-state'
import { StoryboardWorkspace } from './storyboard-workspace'

/** The full-screen editor of a script node. It shows the node as it is, and what it starts goes on when it closes. */
export function ScriptNodeDialog({ windowId, workspace }: { windowId: string; workspace: ScriptWorkspace }) {
  const { t } = useI18n()
  const editor = useCanvasEditor()
  const node = asNode(
    useEditorState(({ document }) => indexWindows(document.windows).get(windowId)),
    'script',
  )
  const isPreparingAssets = useScriptAssetPreparationActive(windowId)
  const data = node?.data
  const isUncomposed = useShotsToCompose(windowId).length > 0
  const workflow = useMemo(
    () => getScriptWorkflowActionState(data, isPreparingAssets, isUncomposed),
    [data, isPreparingAssets, isUncomposed],
  )
  const [noticeTarget, setNoticeTarget] = useState<HTMLElement | null>(null)
  useScreenUndo(windowId, () => document.querySelectorAll(OPEN_SURFACE).length > 1)
  if (!node || !data) return null

  const { script } = data
  const title = node.title || t('canvas.modules.script.title')
  const close = () => scriptDialog.set(editor, null)
  const footer = (
    <footer className="grid h-14 flex-none grid-cols-[1fr_minmax(0,2fr)_1fr] items-center gap-2 border-t border-border px-4">
      <ScriptDialogFooter
        className="col-start-2"
        noticeRef={setNoticeTarget}
        notices={<ScriptDialogNotices data={data} workspace={workspace} />}
      />
      {/* The second press of a double click falls beside the smaller button that is there by then, and marks no word. */}
      <div className="col-start-3 flex items-center justify-end self-stretch select-none">
        {script && <ScriptBatchButton {...{ windowId, workspace, data, workflow }} />}
      </div>
    </footer>
  )

  return (
    <Dialog open onOpenChange={close}>
      <FullscreenDialogContent
        aria-describedby={undefined}
        onOpenAutoFocus={focusDialog}
        closeOnEscape
        // In a cell it takes back what was typed there.
        onEscapeKeyDown={(event) => isCanvasEditableTarget(event.target) && event.preventDefault()}
      >
        <DialogTitle className="sr-only">{title}</DialogTitle>
        <div className="flex h-full flex-col">
          <ScriptDialogHeader {...{ windowId, workspace, title, data, workflow }} />
          {data.spreadsheetImportJob?.status === 'failed' && (
            <RetryRow
              label={t('canvas.scriptDialog.spreadsheet.background.retry')}
              onRetry={() => void spreadsheetImport(editor).retryJob(windowId)}
            />
          )}
          {script && workspace === 'assets' ? (
            <>
              {data.spreadsheetAssetAuditStatus === 'failed' && (
                <RetryRow
                  label={t('canvas.scriptDialog.spreadsheet.audit.retry')}
                  onRetry={() => void assetAudit(editor).start(windowId)}
                />
              )}
              <ScriptAssetsWorkspace windowId={windowId} script={script} disabled={workflow.scriptGenerationActive} footer={footer} />
            </>
          ) : (
            <>
              {script ? (
                <StoryboardWorkspace {...{ windowId, data, script, workflow, noticeTarget }} />
              ) : (
                <ScriptImportEntry
                  windowId={windowId}
                  onError={(detail, summary) => reportOperationError(editor, detail, summary)}
                  onJobStarted={close}
                />
              )}
              {footer}
            </>
          )}
        </div>
      </FullscreenDialogContent>
    </Dialog>
  )
}

/** The first control would show its focus ring, though nobody has asked for it. */
function focusDialog(event: Event) {
  event.preventDefault()
  if (event.target instanceof HTMLElement) event.target.focus()
}

function RetryRow({ label, onRetry }: { label: string; onRetry: () => void }) {
  return (
    <div className="flex flex-none justify-end px-4 pt-3">
      <Button type="button" variant="secondary" onClick={onRetry}>
        {label}
      </Button>
    </div>
  )
}

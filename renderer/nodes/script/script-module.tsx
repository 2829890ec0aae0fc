/*
 * Decides between a script node's two faces: a loading state while its generation is active,
 * otherwise the card at rest. The editor's actions take a window id, so they are bound to this
 * node here before they go down. In the loading state, a spreadsheet import and a script
 * generation share one layout but differ in label, start time and whether they can be cancelled.
 */
import type { ScriptData } from '#schema/canvas/node-data'
import { toRecord, toText } from '#schema/record-reading'
import { hasFinishedScript, isScriptNodeGenerationActive } from '#interface-rules/canvas/is-canvas-node-workflow-active'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { GenerationLoadingIndicator } from '../../generation-controls'
import type { NodeModuleProps } from '../../workbench/node-types/module-definition'
import { CanvasNodeCard } from '../cards/canvas-node-card'
import { NodeCancelButton } from '../cards/node-cancel-button'
import { ScriptCard } from './script-card'

export function ScriptModule({ windowId, data: stored, actions, state }: NodeModuleProps) {
  // Only narrows the type; nothing is checked at run time. Nested values such as the import job
  // are therefore read through toRecord below.
  const data = stored as ScriptData
  const { openScriptDialog, prepareTextForScript, writeScript, cancelTask } = actions
  if (isScriptNodeGenerationActive(data)) {
    return <ScriptNodeLoadingState data={data} onCancel={cancelTask && ((runId) => cancelTask({ kind: 'script', windowId, runId }))} />
  }
  // Each action is wrapped only if it exists. Wrapping it regardless would give the card a
  // callback that looks usable and does nothing.
  return (
    <ScriptCard
      windowId={windowId}
      data={data}
      hasInputConnection={state.inputConnectionCount > 0}
      hasAllShotVideos={state.hasAllShotVideos}
      mediaActive={state.mediaActive}
      selected={state.selected}
      onOpen={openScriptDialog && (() => openScriptDialog(windowId))}
      onWrite={writeScript && (() => writeScript(windowId))}
      onPrepareText={prepareTextForScript && (() => prepareTextForScript(windowId))}
    />
  )
}

interface LoadingStateProps {
  data: ScriptData
  /**
   * Gets the id of the run to cancel, which can be undefined. The node's window id is already
   * bound in by the module.
   */
  onCancel: ((runId: string | undefined) => Promise<unknown>) | undefined
}

function ScriptNodeLoadingState({ data, onCancel }: LoadingStateProps) {
  const { t } = useI18n()
  const job = toRecord(data.spreadsheetImportJob)
  // An import can't be stopped.
  const isImporting = job.status === 'processing'
  const isQueued = data.status === 'queued'
  // An import has two labels: its duration phase has its own, and any other phase reads as
  // analysis. A generation is called a repeat when the node already has a finished script.
  const label = isImporting
    ? t(`canvas.scriptDialog.spreadsheet.background.${job.phase === 'duration' ? 'duration' : 'analysis'}`)
    : t(`canvas.nodeCards.script.${hasFinishedScript(data) ? 'regenerating' : 'generating'}`)
  // The count of written shots appears only from 1 on, as 0 is falsy and leaves the detail out.
  // Cancelling counts as before submission in two cases: the node's cancellation mode is
  // cancel_refund, or the run is queued and has no task id yet.
  return (
    <CanvasNodeCard aria-busy className="script-card-loading">
      <div aria-hidden className="script-card-skeleton">
        <span className="h-6 w-2/3" />
        <span />
        <span className="w-5/6" />
        <span className="w-3/5" />
      </div>
      <GenerationLoadingIndicator
        label={label}
        detail={
          !isImporting && data.writtenShotCount
            ? interpolateMessage(t('canvas.nodeCards.script.writtenShots'), { count: data.writtenShotCount })
            : undefined
        }
        startedAt={isImporting ? toText(job.startedAt) : data.generationStartedAt}
        showElapsedHint
        showProgressBar
        action={
          !isImporting &&
          onCancel && (
            <NodeCancelButton
              isScript
              run={{ ...data, status: isQueued ? 'queued' : 'generating' }}
              beforeSubmission={data.generationCancellationMode === 'cancel_refund' || (isQueued && !data.taskId)}
              onCancel={onCancel}
            />
          )
        }
      />
    </CanvasNodeCard>
  )
}

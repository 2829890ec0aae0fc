import {
  canDesktopUiCancelVideoBeforeSubmission,
  canDesktopUiExecuteGeneration,
  getTaskRecoveryPhase,
} from '#schema/canvas/generation-state/index'
import type { VideoGenerationData } from '#schema/canvas/node-data'
import { useI18n } from '../../foundation/texts/i18n'
import { GenerationLoadingIndicator, GenerationProgressStatus } from '../../generation-controls'
import { useIsLeftQueued } from '../../workbench/features/generation-task-slot'
import type { NodeModuleActions } from '../../workbench/node-types/module-definition'
import { NodeCancelButton } from './node-cancel-button'

interface VideoRunProgressProps {
  windowId: string
  data: VideoGenerationData
  cancelTask: NodeModuleActions['cancelTask']
}

/** Lies over the card of a video that is queued or being made. */
export function VideoRunProgress({ windowId, data, cancelTask }: VideoRunProgressProps) {
  const { t } = useI18n()
  const { status, generationStage: stage, queuedAt, startedAt } = data
  const isLeftQueued = useIsLeftQueued(windowId, data)
  const action = cancelTask && canDesktopUiExecuteGeneration(data) && (
    <NodeCancelButton
      run={data}
      beforeSubmission={canDesktopUiCancelVideoBeforeSubmission(data)}
      onCancel={(runId) => cancelTask({ kind: 'video', windowId, runId })}
    />
  )
  if (!isLeftQueued) {
    return (
      <GenerationProgressStatus
        kind="video"
        {...{ status, stage, queuedAt, startedAt, action }}
        recoveryPhase={getTaskRecoveryPhase(data)}
      />
    )
  }
  return (
    <div className="developing" data-waiting="">
      <GenerationLoadingIndicator
        label={t('canvas.nodeCards.videoStatus.leftQueued')}
        hint={t('canvas.nodeCards.videoStatus.leftQueuedHint')}
        detail={t('canvas.nodeCards.videoStatus.leftQueuedDetail')}
        action={action}
      />
    </div>
  )
}

/*
 * Chooses which of three progress displays lies over a video card: waiting for an earlier shot,
 * ordinary progress, or left in the queue. The node's data, the editor's document and the queue
 * hook together decide, and being left in the queue takes precedence over a missing shot. All
 * three displays carry the same cancel button, if there is one.
 */
import {
  canDesktopUiCancelBeforeSubmission,
  canDesktopUiExecuteGeneration,
  getTaskRecoveryPhase,
} from '#schema/canvas/generation-state/index'
import { findMissingPredecessor } from '#schema/canvas/generation-run/index'
import type { VideoGenerationData } from '#schema/canvas/node-data'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { GenerationLoadingIndicator, GenerationProgressStatus } from '../../generation-controls'
import { useEditorState } from '../../workbench/editor/editor-context'
import { useIsLeftQueued } from '../../workbench/features/generation-task-slot'
import type { NodeModuleActions } from '../../workbench/node-types/module-definition'
import { getWorkbenchNodeTitle } from '../../workbench/node-types/node-title'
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
  // Selects just the title, so `undefined` means that no shot is missing, while an empty title
  // still means that one is.
  const missingShot = useEditorState(({ document }) => findMissingPredecessor(data, document)?.title)
  // Without `cancelTask`, or for a run that the desktop UI cannot execute, this is falsy and no
  // button appears. The run id comes from the button, not from `data` here.
  const action = cancelTask && canDesktopUiExecuteGeneration(data) && (
    <NodeCancelButton
      run={data}
      beforeSubmission={canDesktopUiCancelBeforeSubmission(data)}
      onCancel={(runId) => cancelTask({ kind: 'video', windowId, runId })}
    />
  )
  // Compared with `undefined`, as a shot with an empty title must still count. The detail then
  // names it by the general title of video nodes.
  if (missingShot !== undefined && !isLeftQueued) {
    const detail = interpolateMessage(t('canvas.nodeCards.videoStatus.waitsForShotDetail'), {
      shot: missingShot || getWorkbenchNodeTitle('video-generation', t),
    })
    return (
      <div className="developing" data-waiting="">
        <GenerationLoadingIndicator label={t('canvas.nodeCards.videoStatus.waitsForShot')} detail={detail} action={action} />
      </div>
    )
  }
  if (!isLeftQueued) {
    return (
      <GenerationProgressStatus
        kind="video"
        {...{ status, stage, queuedAt, startedAt, action }}
        recoveryPhase={getTaskRecoveryPhase(data)}
      />
    )
  }
  // Left in the queue: the detail differs for a clip that belongs to a script node, told by
  // `sourceScriptWindowId`.
  return (
    <div className="developing" data-waiting="">
      <GenerationLoadingIndicator
        label={t('canvas.nodeCards.videoStatus.leftQueued')}
        hint={t('canvas.nodeCards.videoStatus.leftQueuedHint')}
        detail={t(`canvas.nodeCards.videoStatus.${data.sourceScriptWindowId ? 'leftQueuedClip' : 'leftQueuedDetail'}`)}
        action={action}
      />
    </div>
  )
}

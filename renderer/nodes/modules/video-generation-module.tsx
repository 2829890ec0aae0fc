/*
 * Shows a video node in one of two layouts, depending on whether its data yields a video address.
 * With an address, the player fills the card, and upload, progress, badges and failure notice lie
 * over it, so an older video stays visible while a new run goes on or has failed. Without one, the
 * scaffold gets the progress, the failure notice or an empty state with an upload button. Both
 * layouts share the same upload callback and progress element, which are worked out once before
 * the split.
 */
import { getTaskRecoveryPhase, isGenerationRunning } from '#schema/canvas/generation-state/index'
import { useI18n } from '../../foundation/texts/i18n'
import { WORKBENCH_NODE_DEFINITIONS } from '../../workbench/node-types/node-definitions'
import { CanvasNodeCenterIcon } from '../cards/canvas-node-card'
import { NodeMediaUploadControl } from '../cards/node-card-buttons'
import { NodeCardScaffold } from '../cards/node-card-scaffold'
import { NodeMediaPlayer } from '../cards/node-media-player'
import { hasCanvasMediaGenerationInput } from '../media/canvas-media-placeholder'
import { getVideoUrl } from '../media/node-media'
import { useVideoPosterAsset } from '../media/use-video-poster-asset'
import { getVideoErrorMessage } from '../media/video-failure'
import { VideoGenerationFailureNotice } from '../media/video-generation-failure-notice'
import type { NodeModuleProps } from '../../workbench/node-types/module-definition'
import { readVideoProductionReview } from '#schema/canvas/video-production-review'
import { NodeWarningBadge } from '../cards/node-warning-badge'
import { VideoProductionReviewMenu } from '../cards/video-production-review-menu'
import { VideoRunProgress } from '../cards/video-run-progress'

/** Plays the video of a node, or says why there is none. */
export function VideoGenerationModule({ windowId, data, updateData, noteData, actions, state }: NodeModuleProps) {
  const { t } = useI18n()
  const src = getVideoUrl(data)
  const poster = useVideoPosterAsset(data, noteData, state.mediaActive)
  // Read only where there is no video. A recovery phase counts as failed too, even when no error
  // message can be derived.
  const hasFailed = getVideoErrorMessage(data, t) !== undefined || getTaskRecoveryPhase(data) !== undefined
  const isWaiting = isGenerationRunning(data)
  const { requestMediaUpload } = actions
  // Undefined while a generation runs or when no upload action is supplied. Both layouts test this
  // one value, so the button disappears in either case and a running node can't be given another
  // file.
  const upload = requestMediaUpload && !isWaiting ? () => requestMediaUpload(windowId, 'video') : undefined
  // False when nothing runs, which lets the layout without a video fall through to the failure
  // notice with ||.
  const progress = isWaiting && <VideoRunProgress windowId={windowId} data={data} cancelTask={actions.cancelTask} />

  if (src) {
    // Undefined or empty when the node carries no review. The badge row is then rendered only if
    // the video is marked as outdated.
    const review = readVideoProductionReview(data.productionReview)
    const media = (
      <NodeMediaPlayer
        kind="video"
        src={src}
        poster={poster}
        posterAlt={t('canvas.nodeCards.videoControls.play')}
        placeholder={<CanvasNodeCenterIcon icon={WORKBENCH_NODE_DEFINITIONS['video-generation'].icon} />}
        active={state.mediaActive && !isWaiting}
        durationHint={readDurationHint(data)}
        onSurfaceDoubleClick={actions.activateWindow && (() => actions.activateWindow?.(windowId))}
      />
    )
    const overlay = (
      <>
        {upload && <NodeMediaUploadControl compact revealOnHover onUpload={upload} />}
        {progress && <div className="node-progress-over-player">{progress}</div>}
        {(review || data.videoOutdated === true) && (
          <div className="node-badges">
            {review && <VideoProductionReviewMenu review={review} onChange={(productionReview) => updateData({ productionReview })} />}
            {data.videoOutdated === true && <NodeWarningBadge label={t('canvas.nodeCards.videoStatus.stale')} />}
          </div>
        )}
        <VideoGenerationFailureNotice data={data} hasPreviousResult overlayClassName="node-notice-above-player" />
      </>
    )
    return <NodeCardScaffold type="video-generation" media={media} overlay={overlay} />
  }
  // Order matters here: a running generation hides an earlier failure, and only a node with
  // neither passes a falsy media. The upload button is further held back once the node has input
  // to generate from, judged by its data and the number of connections.
  return (
    <NodeCardScaffold
      type="video-generation"
      media={progress || (hasFailed && <VideoGenerationFailureNotice data={data} />)}
      emptyLabel={t('canvas.nodeCards.emptyStates.video')}
      emptyAction={
        upload && !hasCanvasMediaGenerationInput(data, state.inputConnectionCount) && <NodeMediaUploadControl onUpload={upload} />
      }
    />
  )
}

/**
 * Takes the first value that is a number, from the result's duration down to the node's general
 * one. With undefined, 8 and 5 it gives 8. A stored 0 is a number as well and wins over later
 * values, which || would skip. With no number at all the hint is 0.
 */
function readDurationHint({
  videoResultDurationSeconds,
  generationDurationSeconds,
  videoDurationSeconds,
}: NodeModuleProps['data']): number {
  const known = [videoResultDurationSeconds, generationDurationSeconds, videoDurationSeconds]
  return known.find((seconds) => typeof seconds === 'number') ?? 0
}

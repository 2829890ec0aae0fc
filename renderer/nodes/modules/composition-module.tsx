import { getCompositionDuration, isMainTrackClip, readCompositionClips } from '#schema/canvas/composition/composition-clip'
import { getCompositionExportBlocker } from '#schema/canvas/composition/composition-export'
import { type CompositionData, readExportHistory } from '#schema/canvas/composition/composition-record'
import { formatMediaTime } from '#schema/format-media-time'
import { MediaThumbnail } from '../../foundation/media'
import { useI18n } from '../../foundation/texts/i18n'
import { formatExportShare, useRunningExport } from '../../library/film-exports'
import type { NodeModuleProps } from '../../workbench/node-types/module-definition'
import { WORKBENCH_NODE_DEFINITIONS } from '../../workbench/node-types/node-definitions'
import { CanvasNodeCenterIcon } from '../cards/canvas-node-card'
import { NodeCardActionSummary, type NodeCardActionSummaryProps } from '../cards/node-card-metrics'

export function CompositionModule({ windowId, data, actions: { openComposition }, state }: NodeModuleProps) {
  return (
    <CompositionCard
      data={data}
      inputConnectionCount={state.inputConnectionCount}
      mediaActive={state.mediaActive}
      onAction={openComposition && (() => openComposition(windowId))}
    />
  )
}

interface CompositionCardProps extends Pick<NodeCardActionSummaryProps, 'onAction'> {
  data: CompositionData
  inputConnectionCount: number
  mediaActive: boolean
}

export function CompositionCard({ data, inputConnectionCount, mediaActive, ...action }: CompositionCardProps) {
  const { t } = useI18n()
  const clips = readCompositionClips(data.clips)
  const hasContent =
    clips.length > 0 || inputConnectionCount > 0 || Boolean(data.sourceGroupIds?.length || data.resultBlobHash || data.resultUrl)
  const seconds = getCompositionDuration(clips) || (data.resultDurationSeconds ?? 0)
  const metrics = [
    { value: `${clips.length}`, label: t('workflow.nodes.composition.metrics.clips') },
    { value: formatMediaTime(seconds), label: t('workflow.nodes.composition.metrics.duration') },
  ]
  const running = useRunningExport(data)
  const exportState = nameExportState(data)
  const isToExport = !running && data.status !== 'composing' && data.status !== 'complete' && !getCompositionExportBlocker(data, clips)
  const { icon } = WORKBENCH_NODE_DEFINITIONS.composition
  const opening = clips.find(isMainTrackClip)
  return (
    <NodeCardActionSummary
      icon={icon}
      picture={
        opening && (
          <MediaThumbnail
            kind="video"
            videoBlobHash={opening.blobHash}
            alt=""
            active={mediaActive}
            viewportManaged
            className="aspect-video min-h-0 flex-1 rounded-md"
            fallback={<CanvasNodeCenterIcon icon={icon} />}
          />
        )
      }
      metrics={hasContent ? metrics : []}
      description={running ? formatExportShare(running.share, t) : exportState && t(exportState)}
      actionLabel={t('canvas.nodeCards.composition.open')}
      isNextStep={isToExport}
      {...action}
    />
  )
}

/** Also how the last export ended, unless the film is there or was edited since: who has ordered it looks here first. */
function nameExportState({ status, exportHistory }: CompositionData) {
  if (status === 'composing') return 'canvas.nodeCards.composition.exporting'
  const last = status === 'complete' || status === 'failed' ? readExportHistory(exportHistory)[0]?.status : undefined
  if (last === 'interrupted') return 'canvas.nodeCards.composition.exportInterrupted'
  return last === 'failed' ? 'common.cardNotices.exportFailed' : undefined
}

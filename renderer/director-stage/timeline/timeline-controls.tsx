import { Clapperboard, Diamond, Eraser, Pause, Play, Repeat, Route, Trash2 } from 'lucide-react'
import { Button, classNames, Slider } from '../../foundation/controls'
import { NumberField } from '../../foundation/controls/number-field'
import { WithTooltip } from '../../foundation/overlays'
import { ToolButton } from '../../foundation/page-chrome/tool-button'
import { useI18n } from '../../foundation/texts/i18n'
import { useStageData, useStageSession, useWorkspaceState } from '../workspace/session-context'
import { keyframesOf, nearestKeyframeAtTime } from './keyframes'
import { formatTimelineTime } from './timeline-times'

export function TimelineControls() {
  const { t } = useI18n()
  const session = useStageSession()
  const { timeline, activeCameraId } = useStageData()
  const { duration, loop, keyframes } = timeline
  const selected = useWorkspaceState((state) => state.selected)
  const playing = useWorkspaceState((state) => state.playing)
  const drawing = useWorkspaceState((state) => state.path?.phase === 'drawing')
  const exporting = useWorkspaceState((state) => state.exportingPreview)
  const viewportReady = useWorkspaceState((state) => state.viewport !== undefined)
  // Not while the playhead runs, or the buttons would flicker at every keyframe.
  const keyframeId = useWorkspaceState(({ timelineTime }) =>
    playing || exporting ? undefined : nearestKeyframeAtTime(keyframes, selected, timelineTime)?.id,
  )
  return (
    <div className="flex h-12 flex-none items-center gap-2 overflow-x-auto px-3 *:flex-none">
      <ToolButton
        icon={playing ? Pause : Play}
        label={t(`directorStage.timeline.${playing ? 'pause' : 'play'}`)}
        disabled={exporting}
        onClick={session.togglePlayback}
      />
      <Scrubber duration={duration} />
      <ToolButton icon={Repeat} label={t('directorStage.timeline.loop')} pressed={loop} onClick={() => session.setLoop(!loop)} />
      <NumberField
        label={t('directorStage.timeline.duration')}
        className="mr-2 flex items-center gap-2 [&_.number-input]:w-16 [&_label]:m-0"
        value={duration}
        {...{ min: 1, max: 60, step: 1 }}
        onChange={session.updateTimelineDuration}
      />
      <Button variant="secondary" iconLeft={<Diamond size={15} />} disabled={!selected} onClick={session.addOrUpdateTimelineKeyframe}>
        {t(`directorStage.timeline.${keyframeId ? 'updateKeyframe' : 'addKeyframe'}`)}
      </Button>
      <Button
        variant="secondary"
        aria-pressed={drawing}
        className={classNames(drawing && 'bg-card4 text-accent')}
        iconLeft={<Route size={15} />}
        disabled={!selected || exporting}
        onClick={session.toggleDrawPath}
      >
        {t(`directorStage.timeline.${drawing ? 'cancelDrawPath' : 'drawPath'}`)}
      </Button>
      <Button
        variant="secondary"
        iconLeft={<Eraser size={15} />}
        disabled={keyframesOf(keyframes, selected).length === 0 || drawing || exporting}
        onClick={() => session.set({ question: { kind: 'clearPath' } })}
      >
        {t('directorStage.timeline.clearPath')}
      </Button>
      <WithTooltip tooltip={!activeCameraId && t('directorStage.capture.needsCamera')}>
        <span>
          <Button
            variant="secondary"
            iconLeft={<Clapperboard size={15} />}
            loading={exporting}
            disabled={!viewportReady || !activeCameraId || drawing}
            onClick={() => void session.exportPreviewVideo()}
          >
            {t('directorStage.previewVideo.export')}
          </Button>
        </span>
      </WithTooltip>
      <ToolButton
        icon={Trash2}
        label={t('directorStage.timeline.deleteKeyframe')}
        disabled={!keyframeId}
        onClick={() => keyframeId && session.deleteTimelineKeyframe(keyframeId)}
      />
    </div>
  )
}

function Scrubber({ duration }: { duration: number }) {
  const { t } = useI18n()
  const { seek } = useStageSession()
  const time = useWorkspaceState((state) => state.timelineTime)
  return (
    <>
      <p className="w-28 whitespace-nowrap tabular-nums">
        {formatTimelineTime(time)}
        <span className="text-fg-muted"> / {formatTimelineTime(duration)}</span>
      </p>
      <Slider
        label={t('directorStage.timeline.scrub')}
        className="mr-2 w-20 grow!"
        value={time}
        valueText={formatTimelineTime(time)}
        {...{ min: 0, max: duration, step: 0.01 }}
        onValueChange={seek}
      />
    </>
  )
}

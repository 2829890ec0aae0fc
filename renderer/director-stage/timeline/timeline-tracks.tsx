import type { PointerEvent, ReactNode } from 'react'
import type { DirectorStageKeyframe } from '#schema/production/director-stage/director-stage'
import { Button, classNames } from '../../foundation/controls'
import { CutText } from '../../foundation/page-chrome'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { useStageData, useStageSession, useWorkspaceState } from '../workspace/session-context'
import { isSameTarget, keyframesOf, liesAt, type StageTarget } from './keyframes'
import { formatTimelineTime, timelineTicks } from './timeline-times'

const ROW = 'grid h-8 grid-cols-[10rem_minmax(0,1fr)] items-center gap-5 pr-8 pl-3'

/** The ruler, and a track for whatever has keyframes or is selected. */
export function TimelineTracks() {
  const { t } = useI18n()
  const { objects, cameras, timeline } = useStageData()
  const { duration } = timeline
  const selected = useWorkspaceState((state) => state.selected)
  const tracks = [
    ...objects.map(({ id, name }) => ({ kind: 'object' as const, id, name })),
    ...cameras.map(({ id, name }) => ({ kind: 'camera' as const, id, name })),
  ]
    .map(({ name, ...target }) => ({
      name,
      target,
      keyframes: keyframesOf(timeline.keyframes, target),
      current: isSameTarget(target, selected),
    }))
    .filter(({ keyframes, current }) => current || keyframes.length > 0)
  return (
    <div className="min-h-0 flex-1 overflow-y-auto border-t border-border bg-well">
      <div className="relative">
        <div className={classNames(ROW, 'sticky top-0 z-1 border-b border-border bg-well text-2xs text-fg-muted')}>
          <span className="pl-2">{t('directorStage.timeline.tracks')}</span>
          <Lane duration={duration}>
            {timelineTicks(duration).map((tick) => (
              <span key={tick} className="absolute top-1/2 -translate-1/2 tabular-nums" style={{ left: `${(tick / duration) * 100}%` }}>
                {tick}s
              </span>
            ))}
          </Lane>
        </div>
        {tracks.map((track) => (
          <Track key={`${track.target.kind}:${track.target.id}`} {...track} duration={duration} />
        ))}
        <Playhead duration={duration} />
      </div>
      {tracks.length === 0 && <p className="p-6 text-center text-fg-muted">{t('directorStage.timeline.empty')}</p>}
    </div>
  )
}

interface TrackProps {
  name: string
  target: StageTarget
  keyframes: readonly DirectorStageKeyframe[]
  current: boolean
  duration: number
}

function Track({ name, target, keyframes, current, duration }: TrackProps) {
  const { t } = useI18n()
  const { selectTarget, seek } = useStageSession()
  const activeId = useWorkspaceState(
    ({ timelineTime, playing }) => !playing && keyframes.find((keyframe) => liesAt(keyframe, timelineTime))?.id,
  )
  return (
    <div className={classNames(ROW, current && 'bg-row-current')}>
      <Button
        variant="ghostSecondary"
        size="sm"
        aria-current={current}
        className={classNames('justify-start px-2', current && 'text-accent')}
        onClick={() => selectTarget(target)}
      >
        <CutText className="min-w-0">{name}</CutText>
      </Button>
      <Lane duration={duration}>
        <span className="absolute inset-x-0 top-1/2 h-px bg-border-strong" />
        {keyframes.map(({ id, time }) => (
          <button
            key={id}
            type="button"
            aria-label={interpolateMessage(t('directorStage.timeline.seekKeyframe'), { time: formatTimelineTime(time) })}
            aria-current={id === activeId}
            className="absolute top-1/2 size-2.5 -translate-1/2 rotate-45 cursor-pointer bg-fg-muted hover:bg-fg aria-[current=true]:bg-accent"
            style={{ left: `${(time / duration) * 100}%` }}
            onPointerDown={(event) => event.stopPropagation()}
            onClick={() => {
              selectTarget(target)
              seek(time)
            }}
          />
        ))}
      </Lane>
    </div>
  )
}

/** As wide as the timeline is long. Dragging over it moves the playhead. */
function Lane({ duration, children }: { duration: number; children: ReactNode }) {
  const { seek } = useStageSession()
  function scrub({ currentTarget, pointerId, clientX }: PointerEvent) {
    const { left, width } = currentTarget.getBoundingClientRect()
    if (currentTarget.hasPointerCapture(pointerId) && width > 0) seek(((clientX - left) / width) * duration)
  }
  return (
    <div
      className="relative h-full cursor-ew-resize touch-none"
      onPointerDown={(event) => {
        if (event.button === 0) event.currentTarget.setPointerCapture(event.pointerId)
        scrub(event)
      }}
      onPointerMove={scrub}
      onPointerUp={scrub}
    >
      {children}
    </div>
  )
}

/** One line across the ruler and all lanes. */
function Playhead({ duration }: { duration: number }) {
  const time = useWorkspaceState((state) => state.timelineTime)
  return (
    <div className={classNames(ROW, 'pointer-events-none absolute inset-0 z-1 h-auto! overflow-hidden')}>
      <div
        className="col-start-2 h-full border-l border-accent will-change-transform"
        style={{ translate: `${(time / duration) * 100}%` }}
      />
    </div>
  )
}

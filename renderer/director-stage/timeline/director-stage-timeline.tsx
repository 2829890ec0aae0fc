import { useRef } from 'react'
import { useI18n } from '../../foundation/texts/i18n'
import { useStageSession, useWorkspaceState } from '../workspace/session-context'
import { TIMELINE_HEIGHT } from '../workspace/timeline-actions'
import { TimelineControls } from './timeline-controls'
import { TimelineTracks } from './timeline-tracks'
import { useTimelineKeys } from './use-timeline-keys'

const RESIZE_STEPS: Record<string, number> = { ArrowUp: 24, ArrowDown: -24 }

export function DirectorStageTimeline() {
  const { t } = useI18n()
  const { updateTimelineHeight } = useStageSession()
  const height = useWorkspaceState((state) => state.timelineHeight)
  /** Where the pointer would be at a height of 0. */
  const floor = useRef(0)
  useTimelineKeys()
  return (
    <section
      aria-label={t('directorStage.timeline.title')}
      className="relative flex flex-none flex-col border-t border-border-strong bg-card"
      style={{ height }}
    >
      <div
        role="separator"
        tabIndex={0}
        aria-orientation="horizontal"
        aria-label={t('directorStage.timeline.resize')}
        aria-valuemin={TIMELINE_HEIGHT.min}
        aria-valuemax={TIMELINE_HEIGHT.max}
        aria-valuenow={Math.round(height)}
        className="absolute inset-x-0 -top-1 h-2 cursor-row-resize touch-none hover:bg-fill-hover"
        onPointerDown={({ button, clientY, currentTarget, pointerId }) => {
          if (button !== 0) return
          floor.current = clientY + height
          currentTarget.setPointerCapture(pointerId)
        }}
        onPointerMove={({ clientY, currentTarget, pointerId }) =>
          currentTarget.hasPointerCapture(pointerId) && updateTimelineHeight(floor.current - clientY)
        }
        onKeyDown={(event) => {
          const step = RESIZE_STEPS[event.key]
          if (!step) return
          event.preventDefault()
          updateTimelineHeight(height + step)
        }}
      />
      <TimelineControls />
      <TimelineTracks />
    </section>
  )
}

import { ChevronLeft, ChevronRight, Film, Link2, Timer, TriangleAlert } from 'lucide-react'
import { memo, type ReactNode, useEffect, useRef } from 'react'
import { formatScriptDurationSeconds } from '#schema/scripts/craft/script-duration'
import type { StoryboardQualityReport } from '#interface-rules/script-state/index'
import { Button } from '../../foundation/controls'
import { useDialogText } from '../use-dialog-text'
import { describeIssue } from './describe-issue'
import { describeSceneRange, findNextReviewShotId, type SceneSegment } from './scene-segments'
import { useStripScrubbing } from './use-strip-scrubbing'

export interface StoryboardOverviewBarProps {
  segments: readonly SceneSegment[]
  report: StoryboardQualityReport
  activeShotId: string | undefined
  /** On the limits of the video model. */
  capabilityNote: ReactNode
  actions: ReactNode
  onNavigateShot: (shotId: string) => void
  /** Given while there is a position to go back to. */
  onReturn: (() => void) | undefined
}

const MINIMUM_SCROLL_STEP_PX = 240

export function StoryboardOverviewBar(props: StoryboardOverviewBarProps) {
  const { segments, report, activeShotId, onNavigateShot, onReturn } = props
  const text = useDialogText()
  const strip = useRef<HTMLDivElement>(null)
  const scrubbing = useStripScrubbing()
  const nextReviewId = findNextReviewShotId(segments, activeShotId)
  const seconds = segments.reduce((total, { shot }) => total + shot.durationSeconds, 0)

  useEffect(() => {
    if (activeShotId) strip.current?.querySelector('[aria-current=true]')?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
  }, [activeShotId])

  function scrollButton(name: 'scrollLeft' | 'scrollRight', icon: ReactNode) {
    const label = text(`overview.${name}`)
    function scroll() {
      const step = Math.max(0.7 * (strip.current?.clientWidth ?? 0), MINIMUM_SCROLL_STEP_PX)
      strip.current?.scrollBy({ left: name === 'scrollLeft' ? -step : step, behavior: 'smooth' })
    }
    return (
      <Button type="button" variant="ghostSecondary" size="iconSm" aria-label={label} title={label} className="flex-none" onClick={scroll}>
        {icon}
      </Button>
    )
  }

  return (
    <div className="flex-none px-4 pb-2">
      <div className="flex min-h-12 flex-wrap items-center gap-x-4 py-2 text-xs text-fg-muted tabular-nums">
        <span className="flex items-center gap-1.5 text-fg-secondary">
          <Film size={14} />
          {text('overview.sceneCount', { count: segments.length })} ·{' '}
          {text('overview.shotCount', { count: segments.at(-1)?.editorialTo ?? 0 })}
          <Timer size={14} className="ms-1.5" />
          {text('seconds', { count: formatScriptDurationSeconds(seconds) })}
        </span>
        {props.capabilityNote}
        <span className="flex items-center gap-1.5">
          {text('overview.blockerCount', { count: report.errors.length })} ·{' '}
          {text('overview.reviewCount', { count: report.warnings.length })}
          <Link2 size={14} className="ms-1.5" />
          {text('overview.linkProgress', { reviewed: report.reviewedLinkCount, total: report.linkCount })}
        </span>
        <div className="ms-auto flex items-center gap-1">
          {onReturn && (
            <Button type="button" variant="ghostSecondary" size="sm" onClick={onReturn}>
              {text('overview.returnPosition')}
            </Button>
          )}
          <Button
            type="button"
            variant="ghostSecondary"
            size="sm"
            disabled={!nextReviewId}
            onClick={() => nextReviewId && onNavigateShot(nextReviewId)}
          >
            {text('overview.nextReview')}
          </Button>
          {props.actions}
        </div>
      </div>
      <div className="flex items-center gap-1">
        {scrollButton('scrollLeft', <ChevronLeft />)}
        <div ref={strip} className="scene-strip" {...scrubbing}>
          {segments.map((segment) => (
            <SceneBox key={segment.shot.id} segment={segment} isActive={segment.shot.id === activeShotId} onNavigate={onNavigateShot} />
          ))}
        </div>
        {scrollButton('scrollRight', <ChevronRight />)}
      </div>
    </div>
  )
}

const SceneBox = memo(function SceneBox(props: { segment: SceneSegment; isActive: boolean; onNavigate: (shotId: string) => void }) {
  const text = useDialogText()
  const { shot, order, label, capIssue, lineIssue } = props.segment
  const issue = capIssue ?? lineIssue
  const risk = issue && describeIssue(issue, text)
  return (
    <button
      type="button"
      title={risk ? `${label} · ${risk}` : label}
      aria-current={props.isActive}
      onClick={() => props.onNavigate(shot.id)}
    >
      <span className="truncate font-medium">
        {text('overview.sceneLabel', { scene: order })} {label}
      </span>
      <span className="flex items-center gap-1 text-2xs text-fg-secondary tabular-nums">
        {risk && <TriangleAlert size={12} role="img" aria-label={risk} className="text-fg-warn" />}
        {describeSceneRange(props.segment, text)}
      </span>
    </button>
  )
})

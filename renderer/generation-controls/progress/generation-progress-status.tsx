import { type ReactNode, useEffect, useState } from 'react'
import type { TaskRecoveryPhase } from '#schema/canvas/generation-state/index'
import { FrameProgress } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { formatElapsedTime, resolveGenerationProgress, type RunProgress, secondsSince } from './generation-progress'
import './progress.css'

const CLOCK_TICK_MS = 5000

export interface GenerationProgressStatusProps extends RunProgress {
  recoveryPhase?: TaskRecoveryPhase | undefined
  /** Such as a cancel button. */
  action?: ReactNode
}

/** A picture that is being made. It fills the nearest positioned box, over whatever that showed before. */
export function GenerationProgressStatus({ recoveryPhase, action, ...run }: GenerationProgressStatusProps) {
  const { t } = useI18n()
  const { phase } = resolveGenerationProgress(run)
  const hasBegun = phase !== 'queued'
  return (
    <div className="developing" data-waiting={!hasBegun || undefined}>
      <GenerationLoadingIndicator
        label={t(`canvas.nodeCards.generationProgress.status.${phase}`)}
        detail={recoveryPhase && t(`canvas.generationTasks.recovery.${recoveryPhase}`)}
        startedAt={run.queuedAt || run.startedAt}
        showElapsedHint={hasBegun}
        showProgressBar={hasBegun}
        action={action}
      />
    </div>
  )
}

export interface GenerationLoadingIndicatorProps {
  label: string
  detail?: string | undefined
  /** Follows the label, in place of the elapsed time. */
  hint?: string | undefined
  startedAt?: string | undefined
  showElapsedHint?: boolean
  /** Stands above the status. */
  leadingContent?: ReactNode
  action?: ReactNode
  showProgressBar?: boolean
}

/** Takes its text size from where it stands. */
export function GenerationLoadingIndicator({
  label,
  detail,
  hint: givenHint,
  startedAt,
  showElapsedHint = false,
  leadingContent,
  action,
  showProgressBar = false,
}: GenerationLoadingIndicatorProps) {
  const { t } = useI18n()
  const isTimed = showElapsedHint && !givenHint
  const nowMs = useClock(isTimed)
  const hint = isTimed ? formatElapsedTime(secondsSince(startedAt, nowMs), t) : givenHint
  const template = t(hint ? 'canvas.nodeCards.generationProgress.summary' : 'canvas.nodeCards.generationProgress.summaryWithoutElapsed')
  const [before = '', after = ''] = template.split('{status}').map((piece) => interpolateMessage(piece, { elapsed: hint ?? '' }))
  const spoken = [before + label + after, detail].filter(Boolean).join('. ')
  return (
    <div className="generation-status">
      {leadingContent}
      <div className="flex items-center gap-[0.7em]">
        <div role="status" aria-live="polite" aria-atomic aria-label={spoken} className="min-w-0 flex-1">
          <p className="truncate font-medium">
            {before + label}
            <span className="font-regular text-fg-secondary tabular-nums">{after}</span>
          </p>
          {detail && <p className="line-clamp-2 text-[0.85em] text-fg-secondary">{detail}</p>}
        </div>
        {action}
      </div>
      {showProgressBar && <FrameProgress label={label} aria-valuetext={spoken} />}
    </div>
  )
}

function useClock(isRunning: boolean): number {
  const [nowMs, setNowMs] = useState(Date.now)
  useEffect(() => {
    if (!isRunning) return
    const timer = setInterval(() => setNowMs(Date.now()), CLOCK_TICK_MS)
    return () => clearInterval(timer)
  }, [isRunning])
  return nowMs
}

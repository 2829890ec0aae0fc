import { type ReactNode, useEffect, useRef } from 'react'
import { shouldPreserveFinalPrompt } from '#schema/prompts/writing/final-prompt'
import { formatScriptDurationSeconds } from '#schema/scripts/craft/script-duration'
import type { StoryboardIssue } from '#interface-rules/script-state/index'
import { Spinner } from '../../foundation/controls'
import { PromptStatusPill } from '../final-prompt/prompt-status-pill'
import { useDialogText } from '../use-dialog-text'
import { describeIssue } from './describe-issue'
import type { SceneSegment } from './scene-segments'
import { SeverityDot } from './storyboard-quality-panel'

export interface PromptReviewListProps {
  segments: readonly SceneSegment[]
  issues: readonly StoryboardIssue[]
  composingShotIds: ReadonlySet<string>
  /** Each new one is scrolled to. */
  destination: { shotId: string } | undefined
  renderVideoButton: (shotId: string) => ReactNode
  onOpenPrompt: (shotId: string) => void
}

/** Every unit's whole prompt beside the findings about it. */
export function PromptReviewList({
  segments,
  issues,
  composingShotIds,
  destination,
  renderVideoButton,
  onOpenPrompt,
}: PromptReviewListProps) {
  const text = useDialogText()
  const list = useRef<HTMLDivElement>(null)
  useEffect(() => {
    if (destination) list.current?.querySelector('[data-focused=true]')?.scrollIntoView({ behavior: 'smooth', block: 'center' })
  }, [destination])

  return (
    <div ref={list} className="grid min-h-0 flex-1 auto-rows-max gap-3 overflow-y-auto px-4 pt-1 pb-4">
      {segments.map(({ shot, order, label, editorialFrom: from, editorialTo: to }) => {
        const composing = composingShotIds.has(shot.id)
        const found = issues.filter((issue) => issue.shotId === shot.id || [issue.fromShotIndex, issue.toShotIndex].includes(shot.index))
        return (
          <article key={shot.id} data-focused={shot.id === destination?.shotId} className="prompt-review-card">
            <header className="col-span-2 flex items-center gap-3">
              <h3 className="truncate font-semibold">{text('prompts.promptReviewUnitTitle', { order, scene: label })}</h3>
              <span className="me-auto text-xs text-fg-muted tabular-nums">
                {text(from === to ? 'overview.sceneSingle' : 'prompts.promptReviewUnitMeta', {
                  from,
                  to,
                  duration: formatScriptDurationSeconds(shot.durationSeconds),
                })}
              </span>
              {renderVideoButton(shot.id)}
            </header>
            <button
              type="button"
              className="flex cursor-pointer flex-col items-start gap-2 rounded-md bg-card2 p-3 text-start hover:bg-card3"
              onClick={() => onOpenPrompt(shot.id)}
            >
              {composing && (
                <span className="flex items-center gap-2 text-fg-secondary">
                  <Spinner size={14} />
                  {text('prompts.promptReviewComposing')}
                </span>
              )}
              <PromptStatusPill shot={shot} composing={composing} />
              {shouldPreserveFinalPrompt(shot) ? (
                <span className="leading-relaxed whitespace-pre-wrap wrap-anywhere">{shot.finalPrompt?.trim()}</span>
              ) : (
                !composing && <span className="text-fg-muted">{text('prompts.promptReviewEmpty')}</span>
              )}
            </button>
            <section className="grid content-start gap-1.5 text-xs text-fg-secondary">
              <h4 className="font-semibold text-fg">{text('prompts.promptReviewChecks')}</h4>
              {found.length === 0 && <p className="text-fg-muted">{text('prompts.promptReviewNoIssues')}</p>}
              {found.map((issue, position) => (
                <p key={position} className="flex gap-2">
                  <SeverityDot issue={issue} />
                  {describeIssue(issue, text, shot.index)}
                </p>
              ))}
            </section>
          </article>
        )
      })}
    </div>
  )
}

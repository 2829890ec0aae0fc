import { useVirtualizer } from '@tanstack/react-virtual'
import { Check, Link2, TriangleAlert } from 'lucide-react'
import { useRef, useState } from 'react'
import type { StoryboardIssue, StoryboardQualityReport } from '#interface-rules/script-state/index'
import { Button, StatusDot } from '../../foundation/controls'
import { Popover, PopoverClose, PopoverTrigger } from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import { useDialogText } from '../use-dialog-text'
import { describeIssue, describeIssueScope } from './describe-issue'
import { ReviewPanel } from './draft-form'
import { type ShotLinkReview, ShotLinkReviewPopover } from './shot-link-review'

export interface StoryboardQualityPanelProps {
  report: StoryboardQualityReport
  /** Given while the storyboard lacks structure. */
  onMaterialize: (() => void) | undefined
  onNavigateIssue: (issue: StoryboardIssue) => void
  resolveLinkReview: (linkId: string) => ShotLinkReview | undefined
}

const CARD_PX = 58

export function StoryboardQualityPanel({ onMaterialize, ...props }: StoryboardQualityPanelProps) {
  const { t } = useI18n()
  const text = useDialogText()
  const [open, setOpen] = useState(false)
  const { errors, warnings, issues } = props.report
  const look = errors.length > 0 ? 'text-fg-danger' : 'text-fg-warn'
  const mark = issues.length === 0 ? <Check className="text-fg-brand" /> : <TriangleAlert className={look} />
  return (
    <Popover modal open={open} onOpenChange={setOpen}>
      <PopoverTrigger asChild>
        <Button type="button" variant="ghostSecondary" size="sm" iconLeft={mark}>
          {text('quality.compactTitle')}
          {issues.length > 0 && (
            <span className={`${look} tabular-nums`}>{errors.length > 0 ? `${errors.length}·${warnings.length}` : warnings.length}</span>
          )}
        </Button>
      </PopoverTrigger>
      <ReviewPanel title={text('quality.title')} description={text('quality.description')} align="end" className="w-112">
        <IssueList {...props} />
        <footer>
          <PopoverClose asChild>
            <Button type="button" variant="secondary">
              {t('common.actions.close')}
            </Button>
          </PopoverClose>
          {onMaterialize && (
            <PopoverClose asChild>
              <Button type="button" onClick={onMaterialize}>
                {text('quality.materialize')}
              </Button>
            </PopoverClose>
          )}
        </footer>
      </ReviewPanel>
    </Popover>
  )
}

export function SeverityDot({ issue }: { issue: StoryboardIssue }) {
  return <StatusDot status={issue.severity === 'error' ? 'offline' : 'degraded'} className="mt-1.5" />
}

/** A long storyboard has findings by the thousand, so only those in view are drawn. */
function IssueList({ report: { issues }, onNavigateIssue, resolveLinkReview }: Omit<StoryboardQualityPanelProps, 'onMaterialize'>) {
  const text = useDialogText()
  const area = useRef<HTMLDivElement>(null)
  // oxlint-disable-next-line react/incompatible-library -- nothing here is memoised
  const cards = useVirtualizer({
    count: issues.length,
    getScrollElement: () => area.current,
    estimateSize: () => CARD_PX,
    gap: 6,
    overscan: 6,
  })
  const reviewButton = (
    <Button type="button" variant="secondary" size="sm" iconLeft={<Link2 />} className="me-2 flex-none">
      {text('quality.reviewLink')}
    </Button>
  )
  return (
    <div ref={area} className="review-panel-body">
      {issues.length === 0 && <p className="rounded-md bg-muted p-3 text-fg-secondary">{text('quality.noIssues')}</p>}
      <ul className="relative" style={{ height: cards.getTotalSize() }}>
        {cards.getVirtualItems().map(({ index, start }) => {
          const issue = issues[index]
          if (!issue) return null
          const review = issue.linkId ? resolveLinkReview(issue.linkId) : undefined
          return (
            <li
              key={index}
              ref={cards.measureElement}
              data-index={index}
              className="absolute inset-x-0 flex items-center rounded-md bg-muted hover:bg-fill-secondary"
              style={{ top: start }}
            >
              <PopoverClose
                className="flex min-w-0 flex-1 cursor-pointer gap-2 rounded-md p-2.5 text-start"
                onClick={() => onNavigateIssue(issue)}
              >
                <SeverityDot issue={issue} />
                <span className="*:block">
                  <span className="font-medium">{describeIssueScope(issue, text)}</span>
                  <span className="text-xs text-fg-secondary">{describeIssue(issue, text)}</span>
                </span>
              </PopoverClose>
              {review && <ShotLinkReviewPopover {...review} trigger={reviewButton} />}
            </li>
          )
        })}
      </ul>
    </div>
  )
}

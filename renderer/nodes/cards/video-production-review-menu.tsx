/*
 * Shows the state of a video's review as a badge that opens a menu of checks. The component holds
 * no copy of the review: each choice computes a new one with a function of the schema and hands it
 * to `onChange`, and the badge changes when the caller passes that review back in.
 */
import { CircleAlert, CircleCheck, CircleHelp } from 'lucide-react'
import type { SyntheticEvent } from 'react'
import { markReviewCheck, passReview, resetReview, type VideoProductionReview } from '#schema/canvas/video-production-review'
import { Button } from '../../foundation/controls'
import {
  DropdownMenu,
  DropdownMenuCheckboxItem,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import { ControlTooltip } from '../../generation-controls'
import './node-cards.css'

/**
 * Keyed by `review.status`. A new status needs an entry here, since the component destructures the
 * entry without a fallback, and a text under `productionReview.status` as well.
 */
const LOOKS = {
  passed: { tone: 'success', Icon: CircleCheck },
  failed: { tone: 'danger', Icon: CircleAlert },
  pending: { tone: 'warning', Icon: CircleHelp },
}

interface VideoProductionReviewMenuProps {
  review: VideoProductionReview
  /**
   * Receives the whole next review, not a patch.
   */
  onChange: (review: VideoProductionReview) => void
}

/**
 * Stops an event from bubbling on to the node around the menu; the event's default action still
 * happens.
 */
const keepHere = (event: SyntheticEvent) => event.stopPropagation()

/** The checklist of a shot's video. A tick means that the check has failed. */
export function VideoProductionReviewMenu({ review, onChange }: VideoProductionReviewMenuProps) {
  const { t } = useI18n()
  const { tone, Icon } = LOOKS[review.status]
  const label = t(`canvas.nodeCards.productionReview.status.${review.status}`)
  // Preventing the default of `onSelect` keeps the menu open after a tick, so several checks can
  // be marked in a row. Passing stays disabled while `failedChecks` holds anything: with one check
  // ticked, the user has to untick it before the video can pass. Resetting is possible at any
  // time.
  return (
    // The menu's events bubble through its portal to the node.
    <span className="contents" onPointerDown={keepHere} onClick={keepHere} onDoubleClick={keepHere} onContextMenu={keepHere}>
      <DropdownMenu>
        <ControlTooltip content={label} side="top">
          <DropdownMenuTrigger asChild>
            <Button type="button" variant="none" aria-label={label} className="node-badge" data-tone={tone}>
              <Icon size={18} />
            </Button>
          </DropdownMenuTrigger>
        </ControlTooltip>
        <DropdownMenuContent align="start" onKeyDown={keepHere}>
          <DropdownMenuLabel>{t('canvas.nodeCards.productionReview.title')}</DropdownMenuLabel>
          {review.requiredChecks.map((check) => (
            <DropdownMenuCheckboxItem
              key={check}
              checked={review.failedChecks.includes(check)}
              onSelect={(event) => event.preventDefault()}
              onCheckedChange={(hasFailed) => onChange(markReviewCheck(review, check, hasFailed))}
            >
              {t(`canvas.nodeCards.productionReview.checks.${check}`)}
            </DropdownMenuCheckboxItem>
          ))}
          <DropdownMenuSeparator />
          <DropdownMenuItem disabled={review.failedChecks.length > 0} onSelect={() => onChange(passReview(review))}>
            {t('canvas.nodeCards.productionReview.pass')}
          </DropdownMenuItem>
          <DropdownMenuItem onSelect={() => onChange(resetReview(review))}>{t('canvas.nodeCards.productionReview.reset')}</DropdownMenuItem>
        </DropdownMenuContent>
      </DropdownMenu>
    </span>
  )
}

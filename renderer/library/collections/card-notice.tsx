import type { ReactNode } from 'react'
import { classNames } from '../../foundation/controls'
import { WithTooltip } from '../../foundation/overlays'
import './card-notice.css'

export interface CardNoticeProps {
  /** A few words on one line. */
  summary: string
  /** The whole story, for the tooltip. */
  detail?: string | undefined
  tone?: 'muted' | 'warning' | 'danger'
  icon?: ReactNode
}

export function CardNotice({ summary, detail, tone = 'muted', icon }: CardNoticeProps) {
  return (
    <WithTooltip tooltip={<span className="wrap-anywhere whitespace-pre-line">{detail || summary}</span>} side="top">
      <div role={tone === 'danger' ? 'alert' : 'status'} tabIndex={0} data-tone={tone} className="card-notice">
        {icon}
        <span className="truncate">{summary}</span>
      </div>
    </WithTooltip>
  )
}

/** Lies across the foot of a card's picture. The rest of the card stays in reach. */
export function CardNoticeOverlay({ className, ...notice }: CardNoticeProps & { className?: string }) {
  return (
    <div className={classNames('card-notice-overlay', className)}>
      <CardNotice {...notice} />
    </div>
  )
}

import { Upload } from 'lucide-react'
import { Button } from '../../foundation/controls'
import { WithTooltip } from '../../foundation/overlays'
import type { IconComponent } from '../../foundation/page-chrome'
import { useI18n } from '../../foundation/texts/i18n'
import { cardControl, INERT_CONTROL } from './card-control'
import './node-cards.css'

export interface CanvasNodeStartActionProps {
  icon: IconComponent
  label: string
  loading?: boolean
  onClick?: (() => void) | undefined
  /** Only shows what the live one looks like. */
  presentationOnly?: boolean
}

/** One of the ways to begin with an empty node. */
export function CanvasNodeStartAction({
  icon: Icon,
  label,
  loading = false,
  onClick,
  presentationOnly = false,
}: CanvasNodeStartActionProps) {
  return (
    <Button
      type="button"
      variant="ghostSecondary"
      className="node-start-action"
      iconLeft={<Icon size={20} />}
      loading={loading}
      {...(presentationOnly ? INERT_CONTROL : cardControl(onClick))}
    >
      {label}
    </Button>
  )
}

export interface NodeMediaUploadControlProps {
  /** An icon in the corner of the card, over its media. */
  compact?: boolean
  /** Only while the pointer or the focus is in the card. */
  revealOnHover?: boolean
  onUpload: () => void
}

/** Puts a file of the user's into the node. */
export function NodeMediaUploadControl({ compact = false, revealOnHover = false, onUpload }: NodeMediaUploadControlProps) {
  const { t } = useI18n()
  const label = t('canvas.mediaUpload.action')
  if (!compact) return <CanvasNodeStartAction icon={Upload} label={label} onClick={onUpload} />
  return (
    <WithTooltip tooltip={label}>
      <Button
        type="button"
        variant="overlay"
        aria-label={label}
        data-reveal={revealOnHover || undefined}
        className="node-corner-control"
        {...cardControl(onUpload)}
      >
        <Upload size={18} />
      </Button>
    </WithTooltip>
  )
}

export interface NodeCardActionButtonProps {
  label: string
  onAction?: (() => void) | undefined
  /** Calls for the user with a ring of light. */
  attention?: boolean
  /** The work on the node goes on there. */
  isNextStep?: boolean
  presentationOnly?: boolean
}

/** The one button of a card. */
export function NodeCardActionButton({
  label,
  onAction,
  attention = false,
  isNextStep = false,
  presentationOnly = false,
}: NodeCardActionButtonProps) {
  return (
    <span className="node-action" data-attention={(attention && !presentationOnly) || undefined}>
      <Button
        type="button"
        variant={isNextStep ? 'default' : 'secondary'}
        className="node-action-button"
        {...(presentationOnly ? INERT_CONTROL : cardControl(onAction))}
      >
        {label}
      </Button>
    </span>
  )
}

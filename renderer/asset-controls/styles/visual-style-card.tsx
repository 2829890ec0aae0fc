import { Check } from 'lucide-react'
import type { ReactNode } from 'react'
import { Badge } from '../../foundation/controls'
import './styles.css'
import { WorldStylePreviewMedia } from './world-style-preview-media'

export interface VisualStyleCardProps {
  title: string
  description?: string | undefined
  imageUrl?: string | undefined
  /** The preset whose clip plays over the cover. */
  clipPresetId?: string | undefined
  /** In use now. */
  current?: boolean
  currentLabel: string
  /** Picked, and not yet confirmed. */
  selected?: boolean
  badge?: ReactNode
  disabled?: boolean
  /** Without it the card is a tile to look at. */
  onClick?: () => void
  onDoubleClick?: () => void
}

export function VisualStyleCard({
  title,
  description,
  imageUrl,
  clipPresetId,
  current = false,
  currentLabel,
  selected = false,
  badge,
  ...button
}: VisualStyleCardProps) {
  const look = { className: 'style-card', 'data-mark': current ? 'current' : selected ? 'selected' : undefined }
  const content = (
    <>
      <span className="style-card-picture">
        <WorldStylePreviewMedia alt="" imageUrl={imageUrl} presetId={clipPresetId} playWhenVisibleOnly />
      </span>
      <span className="style-card-marks">
        <span>{badge}</span>
        {(current || selected) && (
          <Badge className="bg-accent text-accent-fg">
            <Check size={12} />
            {current && currentLabel}
          </Badge>
        )}
      </span>
      <span className="style-card-caption">
        <span className="block truncate font-semibold">{title}</span>
        {description && <span className="line-clamp-2 text-2xs opacity-80">{description}</span>}
      </span>
    </>
  )
  if (!button.onClick) return <div {...look}>{content}</div>
  return (
    <button type="button" {...look} {...button} aria-current={current || undefined} aria-pressed={current || selected}>
      {content}
    </button>
  )
}

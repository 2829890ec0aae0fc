import { Plus } from 'lucide-react'
import type { MouseEventHandler } from 'react'
import { Button, classNames } from '../controls'
import { WithTooltip } from '../overlays'
import './collection.css'

export interface CollectionCreateCardProps {
  label: string
  onClick: MouseEventHandler<HTMLButtonElement>
  disabled?: boolean
  loading?: boolean
  /** The text of a tooltip. */
  title?: string | undefined
  /** `media` fills the place of a card's picture, `media-square` is as wide as that is high. */
  shape?: 'media-square' | 'media'
  className?: string | undefined
}

/** The dashed card that creates a new item. */
export function CollectionCreateCard({
  label,
  onClick,
  disabled = false,
  loading = false,
  title,
  shape = 'media-square',
  className,
}: CollectionCreateCardProps) {
  return (
    <div className={classNames('collection-create', className)}>
      <div className="aspect-video">
        <WithTooltip tooltip={title}>
          <Button
            type="button"
            variant="ghost"
            aria-label={label}
            disabled={disabled}
            loading={loading}
            onClick={onClick}
            className={classNames('collection-create-button', shape === 'media-square' && 'aspect-square w-auto')}
          >
            {!loading && <Plus size={20} />}
            {label}
          </Button>
        </WithTooltip>
      </div>
    </div>
  )
}

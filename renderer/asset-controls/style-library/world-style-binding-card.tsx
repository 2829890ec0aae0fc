import { ArrowLeftRight, Palette, Pencil } from 'lucide-react'
import { Button } from '../../foundation/controls'
import { ImageWithFallback } from '../../foundation/media'
import { useI18n } from '../../foundation/texts/i18n'
import { WorldStylePreviewMedia } from '../styles/world-style-preview-media'
import { WorldBindingPreviewPopover } from '../world-binding-preview-popover'

export interface WorldStyleBindingCardProps {
  styleName?: string | undefined
  previewUrl?: string | undefined
  previewVideoPresetId?: string | undefined
  disabled?: boolean
  /** Gives the tile its size. */
  className?: string | undefined
  onEdit?: (() => void) | undefined
  onSwitch?: (() => void) | undefined
}

/** A world's style as a small tile, and large while the pointer rests on it. */
export function WorldStyleBindingCard({
  previewUrl,
  disabled = false,
  className = 'size-10',
  onEdit,
  onSwitch,
  ...props
}: WorldStyleBindingCardProps) {
  const { t } = useI18n()
  const name = props.styleName ?? t('worlds.styles.unavailable')
  return (
    <WorldBindingPreviewPopover
      icon={Palette}
      eyebrow={t('worlds.styles.defaultStyle')}
      title={name}
      disabled={disabled}
      trigger={
        <Button
          type="button"
          variant="none"
          aria-label={t('worlds.styles.switchStyle')}
          disabled={disabled || !onSwitch}
          className={`style-tile ${className}`}
          onClick={onSwitch}
        >
          {previewUrl ? <ImageWithFallback src={previewUrl} alt={name} className="size-full object-cover" /> : <Palette size={16} />}
          <span className="style-trigger-swap">
            <ArrowLeftRight size={16} />
          </span>
        </Button>
      }
      footer={(close) => {
        const afterClosing = (action: (() => void) | undefined) => () => {
          close()
          action?.()
        }
        return (
          <>
            {onEdit && (
              <Button type="button" variant="secondary" iconLeft={<Pencil />} onClick={afterClosing(onEdit)}>
                {t('common.actions.edit')}
              </Button>
            )}
            <Button type="button" variant="secondary" iconLeft={<ArrowLeftRight />} disabled={!onSwitch} onClick={afterClosing(onSwitch)}>
              {t('worlds.styles.switch')}
            </Button>
          </>
        )
      }}
    >
      <div className="min-h-0 flex-1 overflow-hidden rounded-lg bg-card3">
        <WorldStylePreviewMedia alt={name} imageUrl={previewUrl} presetId={props.previewVideoPresetId} />
      </div>
    </WorldBindingPreviewPopover>
  )
}

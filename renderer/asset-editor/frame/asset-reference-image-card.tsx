/*
 * Shows the reference image as a small thumbnail that opens full screen, with a button to remove
 * it, and next to it the button to upload one. The caller holds the image and does both actions.
 * The upload button stays when there is an image, so another can be picked without removing the
 * first.
 */
import { X } from 'lucide-react'
import { Button, ReferenceUploadButton } from '../../foundation/controls'
import { ImageWithFallback } from '../../foundation/media'
import { WithTooltip } from '../../foundation/overlays'
import { hoverRevealClassName, ImageFullScreen } from '../../foundation/page-chrome'
import { useI18n } from '../../foundation/texts/i18n'

export interface AssetReferenceImageCardProps {
  /**
   * When null, undefined or empty, only the upload button is drawn.
   */
  imageUrl: string | null | undefined
  /**
   * One flag for both actions: the upload button shows the loading, and removal is blocked
   * meanwhile.
   */
  actionLoading: boolean
  actionDisabled: boolean
  onUpload: () => void
  onRemove: () => void
}

/** The image that the next generation starts from. */
export function AssetReferenceImageCard({ imageUrl, actionLoading, actionDisabled, onUpload, onRemove }: AssetReferenceImageCardProps) {
  const { t } = useI18n()
  const alt = t('worlds.assetDialog.reference.title')
  const uploadLabel = t('canvas.references.uploadImage')
  // Serves as tooltip and as accessible name, since the button has only an icon.
  const removeLabel = t('canvas.references.remove')
  // The span gives the tooltip something to hold on to while the upload button is disabled, as a
  // disabled button gets no pointer events.
  return (
    <>
      {imageUrl && (
        <div data-hover-reveal="" className="relative size-12">
          <ImageFullScreen src={imageUrl} alt={alt} closeLabel={t('common.actions.close')} className="size-full overflow-hidden rounded-lg">
            <ImageWithFallback src={imageUrl} alt={alt} sourceDetail="thumbnail" className="size-full object-cover" />
          </ImageFullScreen>
          <WithTooltip tooltip={removeLabel} side="top">
            <Button
              type="button"
              variant="overlay"
              size="iconSm"
              round
              aria-label={removeLabel}
              disabled={actionLoading || actionDisabled}
              className={`absolute -top-1.5 -right-1.5 size-5 ${hoverRevealClassName}`}
              onClick={() => onRemove()}
            >
              <X size={12} />
            </Button>
          </WithTooltip>
        </div>
      )}
      <WithTooltip tooltip={uploadLabel} side="top">
        <span className="flex">
          <ReferenceUploadButton
            label={uploadLabel}
            displaySize="card"
            loading={actionLoading}
            disabled={actionDisabled}
            onClick={() => onUpload()}
          />
        </span>
      </WithTooltip>
    </>
  )
}

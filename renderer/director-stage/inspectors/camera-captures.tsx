/*
 * Shows the captures of one camera as a grid of cards, with the unsent ones ahead of the published
 * ones. Both lists arrive with the captures of other cameras in them and are filtered by camera id
 * here. Nothing is stored in these components: preview, send and delete go straight back to the
 * owner, and the cards follow from the lists it passes next. Whether a card was given a send
 * handler decides how it looks and behaves.
 */
import { Image, Images, Maximize2, Trash2 } from 'lucide-react'
import { createTovanAssetUrl } from '#schema/blob-hash'
import type { DirectorStageCamera, DirectorStageCaptureEntry } from '#schema/production/director-stage/director-stage'
import type { DirectorStageCapture } from '#schema/production/director-stage/director-stage-capture'
import { Button, type ButtonProps } from '../../foundation/controls'
import { WithTooltip } from '../../foundation/overlays'
import { CutText, type IconComponent } from '../../foundation/page-chrome'
import { useI18n } from '../../foundation/texts/i18n'
import { InspectorGroup } from './inspector-parts'

interface CameraCapturesProps {
  camera: DirectorStageCamera
  pendingCaptures: readonly DirectorStageCapture[]
  publishedCaptures: readonly DirectorStageCaptureEntry[]
  /**
   * One flag for the whole panel, so if several captures are pending, their send buttons show as
   * loading together.
   */
  sending: boolean
  onPreview: (imageUrl: string) => void
  onSend: (capture: DirectorStageCapture) => void
  /** Without a time for the pending one. */
  onDelete: (capturedAt?: string) => void
}

/** What waits to be sent, then what is on the canvas, the newest first. */
export function CameraCaptures({ camera, pendingCaptures, publishedCaptures, sending, onPreview, onSend, onDelete }: CameraCapturesProps) {
  const { t } = useI18n()
  // Pending and published captures are different types, so the test asks only for the cameraId
  // they have in common.
  const isOwn = ({ cameraId }: { cameraId: string }) => cameraId === camera.id
  // Only the published list is turned round, so it must arrive oldest first: captures taken at 9,
  // 10 and 11 are shown as 11, 10, 9. Pending captures keep the order they come in. Filtering has
  // already made new arrays, so the readonly props stay untouched.
  const [pending, published] = [pendingCaptures.filter(isOwn), publishedCaptures.filter(isOwn).toReversed()]
  // The label is the camera's present name, so renaming the camera also renames the cards of its
  // older captures.
  const card = { label: camera.name, onPreview }
  return (
    <InspectorGroup icon={Image} label={t('directorStage.capture.history')}>
      {pending.length + published.length === 0 && <p className="text-xs text-fg-muted">{t('directorStage.capture.historyEmpty')}</p>}
      <div className="grid grid-cols-2 gap-2">
        {pending.map((capture) => (
          <CaptureCard
            key={capture.capturedAt}
            {...card}
            imageUrl={capture.dataUrl}
            badge={t('directorStage.capture.pending')}
            sending={sending}
            onSend={() => onSend(capture)}
            onDelete={() => onDelete()}
          />
        ))}
        {published.map(({ blobHash, capturedAt }) => (
          <CaptureCard
            key={capturedAt}
            {...card}
            imageUrl={createTovanAssetUrl(blobHash)}
            badge={t('directorStage.capture.published')}
            onDelete={() => onDelete(capturedAt)}
          />
        ))}
      </div>
    </InspectorGroup>
  )
}

interface CaptureCardProps {
  imageUrl: string
  label: string
  badge: string
  /**
   * Set for pending cards only. Published cards leave it out, and it falls back to false.
   */
  sending?: boolean
  onPreview: (imageUrl: string) => void
  /**
   * Its presence marks a card as pending: it adds the send button, gives the badge the warning
   * colour and makes the card scroll into view.
   */
  onSend?: () => void
  onDelete: () => void
}

/** A new capture would otherwise appear below the edge of the panel, and nothing would seem to have happened. */
const bringIntoSight = (card: HTMLElement | null) => card?.scrollIntoView({ block: 'nearest' })

/**
 * The scroll function is a constant outside the component, so React calls it when the card is
 * mounted and not again on each render. An inline function would pull the panel back to the card
 * whenever something changed. The buttons stay in the page while transparent, and keyboard focus
 * inside the card reveals them just as hovering does.
 */
function CaptureCard({ imageUrl, label, badge, sending = false, onPreview, onSend, onDelete }: CaptureCardProps) {
  const { t } = useI18n()
  return (
    <figure ref={onSend && bringIntoSight} className="group min-w-0 scroll-mb-4">
      <div className="relative aspect-video overflow-hidden rounded-md bg-well">
        <img src={imageUrl} alt={label} draggable={false} className="absolute size-full object-cover" />
        <div className="absolute inset-0 flex items-center justify-center gap-1 opacity-0 group-focus-within:opacity-100 group-hover:opacity-100">
          <CaptureActionButton icon={Maximize2} label={t('directorStage.capture.preview')} onClick={() => onPreview(imageUrl)} />
          {onSend && (
            <CaptureActionButton icon={Images} label={t('directorStage.capture.sendToCanvas')} loading={sending} onClick={onSend} />
          )}
          <CaptureActionButton icon={Trash2} label={t('directorStage.actions.delete')} onClick={onDelete} />
        </div>
      </div>
      <figcaption className="mt-1 flex items-baseline gap-2 text-xs">
        <CutText className="min-w-0 flex-1">{label}</CutText>
        <span className={onSend ? 'text-2xs text-fg-warn' : 'text-2xs text-fg-muted'}>{badge}</span>
      </figcaption>
    </figure>
  )
}

/**
 * The button shows just an icon, so the label serves both as tooltip and as accessible name. The
 * remaining props are spread last, which lets click and loading through and lets a caller override
 * the defaults.
 */
function CaptureActionButton({ icon: Icon, label, ...props }: ButtonProps & { icon: IconComponent; label: string }) {
  return (
    <WithTooltip tooltip={label}>
      <Button variant="overlay" size="iconSm" aria-label={label} iconLeft={<Icon size={15} />} {...props} />
    </WithTooltip>
  )
}

/*
 * Shows one reference as a small button with a status mark, and a larger preview on hover. The
 * item's zone and flags determine the mark, the title and the hints, while the callbacks determine
 * which actions appear. The chip changes nothing itself: clicks go to the callbacks, and the drag
 * handlers are passed on to the button. Its only state is whether the preview is open.
 */
import { Ban, Check, FileText, Film, Image, Music, Pin, Video, X } from 'lucide-react'
import { type ComponentProps, useState } from 'react'
import { Button, classNames } from '../../foundation/controls'
import { ImageWithFallback, MediaPlayer, mediaPlayerLabels } from '../../foundation/media'
import { FloatingPanel, FloatingPanelAnchor, FloatingPanelContent, WithTooltip } from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import type { StripItem } from './strip-items'

interface ReferenceChipProps extends Pick<ComponentProps<'button'>, 'draggable' | 'onDragStart' | 'onDragOver' | 'onDrop' | 'onDragEnd'> {
  item: StripItem
  /**
   * Fades the chip and keeps its preview closed during the drag.
   */
  isDragged: boolean
  /**
   * Here this only makes the media player inactive. The actions are withheld by leaving out their
   * callbacks, so a caller that disables the chip has to do both.
   */
  disabled: boolean
  /** Each that is missing isn't offered. */
  onInsert: (() => void) | undefined
  onRemove: (() => void) | undefined
  onTogglePin: (() => void) | undefined
}

const KIND_ICONS = { image: Image, video: Video, audio: Music }

/**
 * What remains in `drag` is the set of native drag props. They go on the button, so a chip that
 * gets none can't be dragged.
 */
export function ReferenceChip({ item, isDragged, disabled, onInsert, onRemove, onTogglePin, ...drag }: ReferenceChipProps) {
  const { t } = useI18n()
  const [isOpen, setOpen] = useState(false)
  const { zone, mentioned, pinned, mediaKind, mediaUrl, thumbnailUrl } = item
  const isContinuity = zone === 'continuity'
  const ownTitle = isContinuity ? t('canvas.references.continuityTitle') : item.title
  // The spatial guide's label wins over the continuity title, which in turn wins over the item's
  // own title.
  const title = item.role === 'spatial_guide' ? t('directorStage.capture.referenceLabel') : ownTitle
  // The media kind decides if there is one. Otherwise an image node gets the image icon, and
  // everything else, such as a text node, the file icon.
  const KindIcon = mediaKind ? KIND_ICONS[mediaKind] : item.type === 'image-generation' ? Image : FileText
  const isUnsent = zone === 'candidate'
  // There is room for one mark, so the first match wins. A reference that is both mentioned and
  // pinned shows the check, and a candidate shows the ban sign even if it is pinned. The pin
  // button in the preview still shows the pinned state.
  const Mark = isUnsent ? Ban : isContinuity ? Film : mentioned ? Check : pinned ? Pin : undefined
  // Used only for candidates. An item that is both silenced and replaced gives silencing as the
  // reason.
  const unsentHint = item.isSilenced ? 'silencedHint' : item.isReplaced ? 'replacedHint' : 'candidateHint'
  // A mentioned item says so even when inserting isn't possible. Without a mention or an insert
  // action the hint is undefined, and the button has no title.
  const hint = mentioned ? t('canvas.references.mentionedHint') : onInsert && t('canvas.references.insertHint')

  // The drag overrides the hover state without resetting it, so the preview can't cover the chips
  // that are possible drop targets.
  return (
    <FloatingPanel openOn="hover" open={isOpen && !isDragged} onOpenChange={setOpen}>
      <FloatingPanelAnchor asChild>
        <li data-zone={zone} className={classNames('group/chip relative flex-none', isDragged && 'opacity-40')}>
          <button
            type="button"
            {...drag}
            aria-label={title}
            aria-pressed={item.mentionId ? mentioned : undefined}
            title={hint}
            className={classNames(
              'grid size-11 place-items-center overflow-hidden rounded-md border border-border-strong bg-card3 text-fg-secondary',
              isUnsent && 'opacity-45 hover:opacity-100',
            )}
            onClick={() => {
              // Closing comes first, so the preview isn't left over the panel while the mention
              // goes into the prompt. A chip that can't be inserted still closes its preview on a
              // click.
              setOpen(false)
              onInsert?.()
            }}
          >
            {thumbnailUrl ? (
              <ImageWithFallback src={thumbnailUrl} alt="" sourceDetail="thumbnail" draggable={false} className="size-11 object-cover" />
            ) : (
              <KindIcon size={16} />
            )}
          </button>
          {Mark && (
            <span className="pointer-events-none absolute bottom-0.5 left-0.5 grid size-4 place-items-center rounded-sm bg-card2">
              <Mark size={10} strokeWidth={3} />
            </span>
          )}
          {onRemove && (
            <WithTooltip tooltip={t('canvas.references.remove')}>
              <button
                type="button"
                aria-label={t('canvas.references.remove')}
                className="absolute top-0.5 right-0.5 grid size-4 place-items-center rounded-full bg-card2 opacity-0 group-focus-within/chip:opacity-100 group-hover/chip:opacity-100"
                onClick={onRemove}
              >
                <X size={10} strokeWidth={3} />
              </button>
            </WithTooltip>
          )}
        </li>
      </FloatingPanelAnchor>
      <FloatingPanelContent side="top" align="start" className="grid w-64 gap-2 p-2 text-xs">
        {thumbnailUrl ? (
          <ImageWithFallback src={thumbnailUrl} alt="" className="max-h-64 w-full rounded-md object-contain" />
        ) : (
          mediaUrl &&
          (mediaKind === 'video' || mediaKind === 'audio') && (
            <div className={classNames('overflow-hidden rounded-md', mediaKind === 'video' ? 'aspect-video' : 'h-24')}>
              <MediaPlayer kind={mediaKind} src={mediaUrl} labels={mediaPlayerLabels(t, mediaKind)} active={!disabled} allowFullscreen />
            </div>
          )
        )}
        <p className="flex min-w-0 items-center gap-1.5 font-medium">
          <KindIcon size={14} className="flex-none" />
          <span className="truncate">{title}</span>
        </p>
        <p className="line-clamp-3 wrap-anywhere text-fg-secondary">
          {isContinuity || zone === 'named' ? t(`canvas.references.${zone}Hint`) : item.preview || t('canvas.references.emptyPreview')}
        </p>
        {isUnsent && <p className="text-fg-warn">{t(`canvas.references.${unsentHint}`)}</p>}
        {onTogglePin && (
          <Button type="button" variant="secondary" size="sm" onClick={onTogglePin}>
            <Pin size={14} fill={pinned ? 'currentColor' : 'none'} />
            {t(pinned ? 'canvas.references.unpin' : 'canvas.references.pin')}
          </Button>
        )}
      </FloatingPanelContent>
    </FloatingPanel>
  )
}

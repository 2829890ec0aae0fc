/*
 * Renders a stored image, video or text as one button in a row of versions, with a badge on the
 * current one. What fills the square depends first on whether there is a source, then on
 * `mediaKind`. The card keeps no state and passes each press to the host.
 */
import { Check, Play } from 'lucide-react'
import { Badge, Button, classNames } from '../foundation/controls'
import { ImageWithFallback, MediaThumbnail } from '../foundation/media'

export interface MediaVersionCardProps {
  mediaKind: 'image' | 'video'
  sourceUrl: string | undefined
  /** Stands in the place of a picture that there was none of. */
  text?: string
  /** Stands under the picture, unless the card is compact. */
  createdAtLabel: string
  currentLabel: string
  thumbnailAlt: string
  isCurrent: boolean
  loading?: boolean
  /**
   * Drops the caption and the badge's words, leaving the check mark.
   */
  compact?: boolean
  /** Also for the current version; the host decides what that does. */
  onSelect: () => void
}

/** One stored picture or clip among others of the same thing. */
export function MediaVersionCard({
  mediaKind,
  sourceUrl,
  text,
  thumbnailAlt,
  isCurrent,
  loading = false,
  compact = false,
  ...props
}: MediaVersionCardProps) {
  // A compact card has no visible words for its state, so its label joins them, as in "Image 2 ·
  // Current"; otherwise the button is named by its contents. `text` is used only when `sourceUrl`
  // is missing or empty; lacking both, the media component gets the empty source. `aria-current`
  // is left off altogether for other versions. The contents are spans because a button may not
  // hold block elements.
  return (
    <Button
      type="button"
      variant="none"
      aria-current={isCurrent || undefined}
      aria-label={compact ? [thumbnailAlt, ...(isCurrent ? [props.currentLabel] : [])].join(' · ') : undefined}
      disabled={loading}
      className={classNames(
        'w-full min-w-0 flex-col items-stretch gap-1 rounded-md p-1 disabled:opacity-60',
        isCurrent ? 'cursor-default bg-fill-selected inset-ring inset-ring-brand-muted' : 'bg-card3 enabled:hover:bg-card4',
      )}
      onClick={props.onSelect}
    >
      <span className="relative block aspect-square overflow-hidden rounded-sm bg-well">
        {!sourceUrl && text ? (
          <span className="block size-full overflow-hidden p-2 text-start text-2xs whitespace-pre-line text-fg-secondary">{text}</span>
        ) : mediaKind === 'image' ? (
          <ImageWithFallback src={sourceUrl} alt={thumbnailAlt} className="size-full object-contain" />
        ) : (
          <>
            <MediaThumbnail
              kind="video"
              src={sourceUrl}
              posterFrame="first"
              alt={thumbnailAlt}
              className="size-full"
              imageClassName="object-contain"
            />
            <Play size={20} fill="currentColor" className="absolute inset-0 m-auto text-fg-on-media" />
          </>
        )}
        {isCurrent && (
          <Badge className="absolute top-1 right-1 bg-accent text-accent-fg">
            <Check size={12} />
            {!compact && props.currentLabel}
          </Badge>
        )}
      </span>
      {!compact && <span className="truncate text-2xs text-fg-secondary tabular-nums">{props.createdAtLabel}</span>}
    </Button>
  )
}

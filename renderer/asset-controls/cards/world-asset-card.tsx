/*
 * Draws an asset as a picture with a title, and sorts out which part of the card a press or key
 * belongs to. Mouse clicks are handled on the outer element, while the picture carries the focus,
 * the accessible name and the keys. `isForInnerControl` keeps presses on buttons and fields from
 * counting as presses on the card, and `pressByKey` does the like for keys. The card holds no
 * state; selection and renaming go out through callbacks.
 */
import type { DragEventHandler, KeyboardEvent, MouseEvent, ReactNode, SyntheticEvent } from 'react'
import { classNames } from '../../foundation/controls'
import { MediaThumbnail } from '../../foundation/media'
import {
  CutText,
  collectionCardClassName,
  collectionImageClassName,
  collectionMediaClassName,
  EditableWorkspaceTitle,
} from '../../foundation/page-chrome'
import { useI18n } from '../../foundation/texts/i18n'

export interface WorldAssetCardProps {
  title: string
  description?: string
  imageUrl?: string | null
  imageAlt?: string
  /** Stands where there is no image. */
  imageFallback?: ReactNode
  /** Takes the image's place. */
  imageContent?: ReactNode
  imageOverlay?: ReactNode
  metadata?: ReactNode
  action?: ReactNode
  /** `detail` is as wide as its place, and shows the whole image. */
  presentation?: 'card' | 'detail'
  draggable?: boolean
  /**
   * Matters only together with `onRenameTitle`, without which the title is plain text.
   */
  titleEditable?: boolean
  validateTitle?: (title: string) => boolean
  onInvalidTitle?: () => void
  onRenameTitle?: (title: string) => Promise<unknown>
  /** The id by which the marquee finds the card. */
  selectionId?: string
  selected?: boolean
  /**
   * Gives the picture an action of its own, apart from that of the card.
   */
  onImageClick?: () => void
  onClick?: () => void
  /** Takes the presses in place of `onClick`. */
  onSelect?: (event: MouseEvent<HTMLElement>) => void
  onDoubleClick?: (event: MouseEvent<HTMLElement>) => void
  onToggle?: () => void
  onDragStart?: DragEventHandler<HTMLElement>
}

export function WorldAssetCard(props: WorldAssetCardProps) {
  const { description, metadata, presentation = 'card', selected, onClick, onSelect, onDoubleClick } = props
  return (
    <div
      data-hover-reveal=""
      data-marquee-item-id={props.selectionId}
      draggable={props.draggable ?? false}
      className={presentation === 'card' ? collectionCardClassName(selected === true) : 'w-full'}
      onDragStart={props.onDragStart}
      onClick={(event) => {
        // The second click of a double click has a `detail` of 2. Dropping it means that a double
        // click selects once and then calls `onDoubleClick`, rather than selecting twice.
        if (event.detail > 1 || isForInnerControl(event)) return
        // The event goes along with `onSelect`, so that the host can read modifier keys such as
        // Shift.
        if (onSelect) onSelect(event)
        else onClick?.()
      }}
      onDoubleClick={(event) => !isForInnerControl(event) && onDoubleClick?.(event)}
    >
      <CardMedia {...props} />
      <div className={presentation === 'card' ? 'flex items-center gap-2 py-2 pr-2 pl-2.5' : 'grid gap-3 py-3'}>
        <div className="min-w-0 flex-1">
          <CardTitle {...props} />
          {description && (
            <p className={classNames('text-fg-secondary', presentation === 'card' && 'line-clamp-2 text-xs')}>{description}</p>
          )}
          {metadata && <div className="flex min-w-0 items-center gap-1.5 text-2xs text-fg-muted">{metadata}</div>}
        </div>
        {props.action}
      </div>
    </div>
  )
}

/** The picture is the card's button, since a button can't hold the card's other controls. Its clicks reach the card. */
function mediaButton({ title, imageAlt = title, selected, onImageClick, onClick, onSelect, onDoubleClick, onToggle }: WorldAssetCardProps) {
  if (onImageClick) {
    return {
      role: 'button',
      tabIndex: 0,
      'aria-label': imageAlt,
      onClick(event: MouseEvent) {
        if (isForInnerControl(event)) return
        // Without this the click would go on to the card and set off `onClick` or `onSelect` as
        // well.
        event.stopPropagation()
        onImageClick()
      },
      onKeyDown: (event: KeyboardEvent) => pressByKey(event, { ' ': onImageClick, Enter: onImageClick }),
    }
  }
  // With nothing to press, the picture gets no role and no tab stop.
  if (!(onClick ?? onSelect ?? onDoubleClick)) return undefined
  return {
    role: 'button',
    tabIndex: 0,
    'aria-label': title,
    'aria-pressed': selected,
    // Space toggles the selection where that is possible and otherwise does what Enter does. A
    // card with only `onSelect` has no action for either key, and the keys keep their usual
    // effect.
    onKeyDown: (event: KeyboardEvent) => pressByKey(event, { ' ': onToggle ?? onClick, Enter: onClick }),
  }
}

function CardMedia(props: WorldAssetCardProps) {
  const { title, imageUrl, imageAlt = title, presentation = 'card', ...slots } = props
  // A null or empty `imageUrl` leaves this falsy, which brings up the fallback below.
  const image = imageUrl && (
    <MediaThumbnail
      kind="image"
      src={imageUrl}
      alt={imageAlt}
      className="absolute! inset-0"
      imageClassName={presentation === 'card' ? collectionImageClassName : 'size-full object-contain'}
    />
  )
  const button = mediaButton(props)
  // What it says instead of an image belongs to the button's name.
  const showsFallback = !slots.imageContent && !image
  // While the fallback shows, `aria-label` is dropped, because it would hide the fallback's words
  // from the name; the hidden title and the fallback then make up the name together. The overlay
  // lies beside the button element, not in it, so that a check box there isn't nested in a button.
  return (
    <div className={collectionMediaClassName}>
      <div
        {...button}
        aria-label={showsFallback ? undefined : button?.['aria-label']}
        className="absolute inset-0 grid place-items-center outline-none"
      >
        {slots.imageContent ??
          (image || (
            <>
              {button && <span className="sr-only">{title}</span>}
              {slots.imageFallback}
            </>
          ))}
      </div>
      {slots.imageOverlay}
    </div>
  )
}

function CardTitle({ title, titleEditable = true, validateTitle, onInvalidTitle, onRenameTitle }: WorldAssetCardProps) {
  const { t } = useI18n()
  if (!onRenameTitle) return <CutText className="block leading-7 font-medium">{title}</CutText>
  // Keys typed while renaming stop here and don't reach handlers around the card. A title that
  // can't be edited lets the pointer through, so a press on it counts for the card.
  return (
    <div className={classNames('font-medium', !titleEditable && 'pointer-events-none')} onKeyDown={(event) => event.stopPropagation()}>
      <EditableWorkspaceTitle
        value={title}
        labels={{ edit: t('common.actions.rename'), confirm: t('common.actions.save') }}
        editable={titleEditable}
        validate={validateTitle}
        onInvalid={onInvalidTitle}
        onRename={onRenameTitle}
      />
    </div>
  )
}

/** Presses in a dialog or tooltip that a control of the card opened arrive here too, though these lie elsewhere in the page. */
function isForInnerControl({ target, currentTarget }: SyntheticEvent): boolean {
  const element = target as Element
  // React passes events up the component tree, even out of a portal, which is why `contains` is
  // asked first. `closest` then finds the control when the press hit an icon inside it. The
  // picture is a `div` with a button's role, so it doesn't match and its clicks still count.
  return !currentTarget.contains(element) || element.closest('button, input, textarea, select, [contenteditable="true"]') !== null
}

function pressByKey(event: KeyboardEvent, actions: Record<string, (() => void) | undefined>) {
  const action = actions[event.key]
  // A key pressed in something within the picture has another target and is left to that element.
  if (!action || event.target !== event.currentTarget) return
  // Keeps the space bar from scrolling the page.
  event.preventDefault()
  event.stopPropagation()
  action()
}

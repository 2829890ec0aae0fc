/*
 * Draws one line of the list view and defines the selection contract that cards and rows share. A
 * click anywhere on the line goes to `onSelect`, while the keyboard reaches the inner button,
 * where Enter opens and Space toggles. The checkbox sits beside that button, not inside it, so
 * that the two controls are not nested.
 */
import type { DragEventHandler, KeyboardEvent, MouseEvent, ReactNode } from 'react'
import { classNames } from '../../foundation/controls'
import { MediaThumbnail } from '../../foundation/media'
import { collectionRowClassName, CollectionSelectionCheckbox, CutText, type IconComponent } from '../../foundation/page-chrome'
import { useI18n } from '../../foundation/texts/i18n'

/** How a card or row takes part in the selection. */
export interface SelectableItem {
  /**
   * The key in the selection, also put on the element for the marquee. It is not the id of the
   * asset or draft.
   */
  selectionId: string
  selected: boolean
  selectionActive: boolean
  onSelect: (event: MouseEvent) => void
  onToggle: () => void
  /** Opens it. */
  onClick: () => void
}

interface BrowserRowProps extends SelectableItem {
  title: string
  imageUrl: string | null
  icon: IconComponent
  /** It is open beside the list. */
  current: boolean
  /**
   * An asset passes false when nothing is going on, which React draws as nothing.
   */
  status?: ReactNode
  onDragStart?: DragEventHandler
}

/** In pixels, as `collectionRowClassName` has it. */
export const BROWSER_ROW_HEIGHT = 44

/** An asset or draft in the list. */
export function BrowserRow({ title, imageUrl, icon: Icon, current, status, onDragStart, ...item }: BrowserRowProps) {
  const { t } = useI18n()

  function press(event: KeyboardEvent) {
    // Keys from children of the button are ignored.
    if (event.target !== event.currentTarget || (event.key !== 'Enter' && event.key !== ' ')) return
    // Keeps Space from scrolling the list, and the key from reaching the handlers of the surface
    // around it.
    event.preventDefault()
    event.stopPropagation()
    // Enter calls `onClick` directly and so passes by `onSelect`, which needs a mouse event.
    if (event.key === 'Enter') item.onClick()
    else item.onToggle()
  }

  // Leaving out `onDragStart` makes the row undraggable, as it is for drafts.
  return (
    <div
      data-hover-reveal=""
      data-marquee-item-id={item.selectionId}
      draggable={onDragStart !== undefined}
      className={classNames(collectionRowClassName(item.selected), 'flex items-center gap-2.5 px-1.5', current && 'bg-card4 text-accent')}
      onClick={item.onSelect}
      onDragStart={onDragStart}
    >
      <div
        role="button"
        tabIndex={0}
        aria-label={title}
        aria-pressed={item.selected}
        aria-current={current}
        className="flex h-full min-w-0 flex-1 items-center gap-2.5 rounded-lg -outline-offset-2"
        onKeyDown={press}
      >
        <div className="grid size-8 flex-none place-items-center overflow-hidden rounded-sm bg-muted text-fg-muted">
          {imageUrl ? <MediaThumbnail kind="image" alt="" src={imageUrl} className="size-8" /> : <Icon size={16} />}
        </div>
        <CutText className="min-w-0 flex-1 font-medium">{title}</CutText>
      </div>
      {status}
      <CollectionSelectionCheckbox
        selected={item.selected}
        selectionActive={item.selectionActive}
        placement="inline"
        label={t('worlds.selection.toggle')}
        onToggle={item.onToggle}
      />
    </div>
  )
}

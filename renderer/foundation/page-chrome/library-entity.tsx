/*
 * Draws a library item as a card or as a row around one shared core. LibraryEntityCard and
 * LibraryEntityRow arrange the preview, its overlay and the children, and hand the result to
 * LibraryEntity, which adds the open button and, where there are actions, the context menu. The
 * open button is a sibling of the content and not its parent, because controls such as a check box
 * must not be nested in a button.
 */
import type { MouseEventHandler, ReactNode } from 'react'
import { Button, classNames } from '../controls'
import { collectionCardClassName, collectionMediaClassName, collectionRowClassName } from './collection-styles'
import { type EntityAction, EntityContextMenu } from './entity-menus'

interface LibraryEntityProps {
  /** Names the button that the whole card or row is. */
  ariaLabel: string
  preview: ReactNode
  /** Lies over the preview, such as the check box or a notice. */
  previewOverlay?: ReactNode
  /** Own controls in here need the `libraryEntityControlClassName`. */
  children?: ReactNode
  selected?: boolean
  ariaPressed?: boolean | undefined
  disabled?: boolean
  loading?: boolean
  /** The id by which the marquee finds the item. */
  selectionId?: string | undefined
  contextActions?: readonly EntityAction[] | undefined
  onContextSelect?: (() => void) | undefined
  onClick?: MouseEventHandler<HTMLButtonElement> | undefined
  onDoubleClick?: MouseEventHandler<HTMLButtonElement> | undefined
}

export interface LibraryEntityCardProps extends LibraryEntityProps {
  previewBadge?: string | undefined
  previewBadgePlacement?: 'left' | 'right'
}

export function LibraryEntityCard({ previewBadge, previewBadgePlacement = 'right', ...props }: LibraryEntityCardProps) {
  // These are read here but still travel on in the spread below. The nested JSX replaces the
  // spread `children`, and LibraryEntity does not use the other three.
  const { preview, previewOverlay, children, selected = false } = props
  return (
    <LibraryEntity {...props} className={classNames(collectionCardClassName(selected), 'self-start')}>
      <div className={collectionMediaClassName}>
        {preview}
        {previewOverlay}
        {previewBadge && (
          <span data-tone="media" className={`badge library-entity-badge ${previewBadgePlacement === 'left' ? 'left-1.5' : 'right-1.5'}`}>
            {previewBadge}
          </span>
        )}
      </div>
      <div className="library-entity-body">{children}</div>
    </LibraryEntity>
  )
}

export interface LibraryEntityRowProps extends LibraryEntityProps {
  /** The first cell, usually the check box. */
  leading?: ReactNode
  /** One grid column for every cell: leading, preview, then each child. */
  columnTemplate?: string
}

/**
 * The default template has room for the preview and one child. A leading cell or further children
 * need a template with a column for each. Only undefined leaves the leading cell out: null still
 * renders an empty one, which keeps the columns aligned.
 */
export function LibraryEntityRow({ leading, columnTemplate = '5rem minmax(0, 1fr)', ...props }: LibraryEntityRowProps) {
  const { preview, previewOverlay, children, selected = false } = props
  return (
    <LibraryEntity {...props} className={classNames(collectionRowClassName(selected), 'library-entity-row')}>
      <div className="library-entity-row-cells" style={{ gridTemplateColumns: columnTemplate }}>
        {leading !== undefined && <div className="grid place-items-center">{leading}</div>}
        <div className="library-entity-row-preview">
          {preview}
          {previewOverlay}
        </div>
        {children}
      </div>
    </LibraryEntity>
  )
}

function LibraryEntity({
  ariaLabel,
  ariaPressed,
  disabled = false,
  loading = false,
  selectionId,
  contextActions,
  onContextSelect,
  onClick,
  onDoubleClick,
  className,
  children,
}: LibraryEntityProps & { className: string }) {
  // `disabled` and `loading` both go to the open button alone, so controls in the content need
  // their own. Only `disabled` dims the item. The attribute data-collection-open-control is
  // present just when there is a double click handler.
  const entity = (
    <div data-hover-reveal="" data-marquee-item-id={selectionId} className={classNames(className, disabled && 'opacity-40')}>
      <Button
        type="button"
        variant="none"
        aria-label={ariaLabel}
        aria-pressed={ariaPressed}
        disabled={disabled}
        loading={loading}
        data-collection-open-control={onDoubleClick && 'true'}
        className="library-entity-open"
        onClick={onClick}
        onDoubleClick={onDoubleClick}
      />
      <div className="library-entity-content h-full">{children}</div>
    </div>
  )
  // An empty list counts as none: the item gets no menu wrapper, and onContextSelect is then not
  // used either.
  if (!contextActions?.length) return entity
  return (
    <EntityContextMenu actions={contextActions} onContextSelect={onContextSelect}>
      {entity}
    </EntityContextMenu>
  )
}

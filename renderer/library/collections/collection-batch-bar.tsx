/*
 * Draws the bar of actions for selected items and keeps room for it in the surrounding element.
 * The bar measures itself and writes its height into a CSS variable on its parent, which the
 * styles there can read. The actions are a separate component, meant as the bar's children; they
 * hold no state and show a button only where a handler was given.
 */
import { Trash2, X } from 'lucide-react'
import { type ReactNode, type RefObject, useLayoutEffect, useRef } from 'react'
import { Button, classNames } from '../../foundation/controls'
import { WithTooltip } from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import './collection-batch-bar.css'

/**
 * Floats at the foot of a collection while something in it is selected. It lies in its parent, where whatever scrolls ends so much higher as
 * `--batch-bar-room` says.
 */
export function CollectionBatchBar({ className, children }: { className?: string; children: ReactNode }) {
  const ref = useRef<HTMLDivElement>(null)
  useRoomInParent(ref)
  return (
    <div ref={ref} className={classNames('collection-batch-bar', className)}>
      <div data-marquee-ignore="" className="collection-batch-panel">
        {children}
      </div>
    </div>
  )
}

/** The gaps above and below the bar. */
const GAPS_PX = 32

/**
 * The variable lives on the direct parent, so wrapping the bar in another element moves the room
 * to that wrapper.
 */
function useRoomInParent(ref: RefObject<HTMLElement | null>): void {
  // A layout effect runs before the browser paints, so the list doesn't first appear without its
  // room and then jump.
  useLayoutEffect(() => {
    const bar = ref.current
    const parent = bar?.parentElement
    if (!parent) return undefined
    // A bar 48 pixels high asks for 80px. Buttons that wrap onto a second line make it higher, and
    // the observer then writes the new value.
    const tell = () => parent.style.setProperty('--batch-bar-room', `${bar.offsetHeight + GAPS_PX}px`)
    tell()
    const observer = new ResizeObserver(tell)
    observer.observe(bar)
    return () => {
      observer.disconnect()
      // Without this the parent would keep the empty room after the selection is gone.
      parent.style.removeProperty('--batch-bar-room')
    }
  }, [ref])
}

export interface CollectionBatchActionsProps {
  /** Tells how much is selected. */
  summary?: ReactNode
  onSelectAll?: (() => void) | undefined
  onClear?: (() => void) | undefined
  onDelete?: (() => void) | undefined
  allSelected?: boolean
  disabled?: boolean
  /**
   * Blocks deletion alone, whereas `disabled` blocks the three built-in buttons together.
   */
  deleteDisabled?: boolean
  deleteLoading?: boolean
  deleteLabel?: string | undefined
  /** Further buttons. */
  children?: ReactNode
}

/**
 * While a deletion runs, selecting all and clearing are locked as well, so these buttons can't
 * change the selection under it. Further buttons passed as children have to look after themselves.
 */
export function CollectionBatchActions({
  summary,
  onSelectAll,
  onClear,
  onDelete,
  allSelected = false,
  disabled = false,
  deleteDisabled = false,
  deleteLoading = false,
  deleteLabel,
  children,
}: CollectionBatchActionsProps) {
  const { t } = useI18n()
  const clearLabel = t('worlds.selection.clear')
  return (
    <>
      {summary && (
        <span role="status" className="mr-2 font-medium tabular-nums">
          {summary}
        </span>
      )}
      {onSelectAll && (
        <Button type="button" variant="ghost" disabled={disabled || deleteLoading || allSelected} onClick={onSelectAll}>
          {t('worlds.selection.selectAll')}
        </Button>
      )}
      {children}
      {onDelete && (
        <Button
          type="button"
          variant="danger"
          iconLeft={<Trash2 />}
          disabled={disabled || deleteDisabled}
          loading={deleteLoading}
          onClick={onDelete}
        >
          {deleteLabel ?? t('worlds.selection.batchDelete')}
        </Button>
      )}
      {onClear && (
        <>
          <span className="collection-batch-rule" />
          <WithTooltip tooltip={clearLabel} side="top">
            <Button
              type="button"
              variant="ghostSecondary"
              size="icon"
              aria-label={clearLabel}
              disabled={disabled || deleteLoading}
              onClick={onClear}
            >
              <X />
            </Button>
          </WithTooltip>
        </>
      )}
    </>
  )
}

import { Trash2, X } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button, classNames } from '../../foundation/controls'
import { WithTooltip } from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import './collection-batch-bar.css'

/** Floats at the foot of a collection while something in it is selected. Lies in the nearest positioned box. */
export function CollectionBatchBar({ className, children }: { className?: string; children: ReactNode }) {
  return (
    <div className={classNames('collection-batch-bar', className)}>
      <div data-marquee-ignore="" className="collection-batch-panel">
        {children}
      </div>
    </div>
  )
}

export interface CollectionBatchActionsProps {
  /** Tells how much is selected. */
  summary?: ReactNode
  onSelectAll?: (() => void) | undefined
  onClear?: (() => void) | undefined
  onDelete?: (() => void) | undefined
  allSelected?: boolean
  disabled?: boolean
  deleteDisabled?: boolean
  deleteLoading?: boolean
  deleteLabel?: string | undefined
  /** Further buttons. */
  children?: ReactNode
}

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

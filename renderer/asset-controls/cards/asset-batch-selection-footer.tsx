/*
 * Shows the bar for a selection of assets: how many are selected, the general batch actions, and
 * up to two actions special to assets. Props that this component doesn't take for itself go on to
 * `CollectionBatchActions` unchanged. The two optional buttons appear only when their handlers are
 * given, and `actions` follows them.
 */
import { Link2 } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import {
  CollectionBatchActions,
  type CollectionBatchActionsProps,
  CollectionBatchBar,
} from '../../library/collections/collection-batch-bar'

export interface AssetBatchSelectionFooterProps extends Omit<CollectionBatchActionsProps, 'children' | 'deleteLabel'> {
  /** Those that are selected. */
  assets: readonly unknown[]
  /** A line under the buttons. */
  details?: ReactNode
  actions?: ReactNode
  /**
   * Holds back the canvas button alone; removal from the script follows the delete flags instead.
   */
  referenceDisabled?: boolean
  /**
   * Takes the place of the omitted `deleteLabel`, which is filled from `labels.delete`.
   */
  labels?: { delete?: string }
  onRemoveFromScript?: () => void
  onReference?: () => void
}

export function AssetBatchSelectionFooter({
  assets,
  details,
  actions,
  referenceDisabled,
  labels,
  onRemoveFromScript,
  onReference,
  ...batch
}: AssetBatchSelectionFooterProps) {
  const { t } = useI18n()
  // `summary` stands after the spread and so wins over one in `batch`. While a deletion runs both
  // asset buttons are disabled, but `deleteDisabled` affects only the removal.
  return (
    <CollectionBatchBar>
      <CollectionBatchActions
        {...batch}
        summary={interpolateMessage(t('worlds.selection.count'), { count: assets.length })}
        deleteLabel={labels?.delete}
      >
        {onRemoveFromScript && (
          <Button type="button" variant="ghost" disabled={batch.deleteLoading || batch.deleteDisabled} onClick={onRemoveFromScript}>
            {t('worlds.selection.batchRemoveFromScript')}
          </Button>
        )}
        {onReference && (
          <Button
            type="button"
            variant="secondary"
            iconLeft={<Link2 />}
            disabled={referenceDisabled || batch.deleteLoading}
            onClick={onReference}
          >
            {interpolateMessage(t('worlds.selection.referenceSelected'), { count: assets.length })}
          </Button>
        )}
        {actions}
      </CollectionBatchActions>
      {/* No width of its own, so that it wraps to that of the buttons. */}
      {details && <div className="w-0 min-w-full pr-3 pb-1 text-2xs text-fg-muted">{details}</div>}
    </CollectionBatchBar>
  )
}

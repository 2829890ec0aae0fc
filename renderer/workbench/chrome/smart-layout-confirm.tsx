/*
 * Shows the question before a tidy-up and reports the answer through onCancel or onConfirm. It
 * moves no node and closes nothing itself; both are left to the caller.
 */
import { Button } from '../../foundation/controls'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { useI18n } from '../../foundation/texts/i18n'

export interface CanvasSmartLayoutConfirmContentProps {
  /** What will be arranged. */
  scope: 'canvas' | 'selection'
  /**
   * Takes the place of {count} in the description.
   */
  nodeCount: number
  onCancel: () => void
  onConfirm: () => void
}

/** Asks before nodes are moved to a new layout. */
export function CanvasSmartLayoutConfirmContent({ scope, nodeCount, onCancel, onConfirm }: CanvasSmartLayoutConfirmContentProps) {
  const { t } = useI18n()
  // The heading's key is made from the scope: "selection" gives
  // "canvas.smartLayout.confirm.selectionTitle". A further scope would need a text whose name
  // follows the same pattern.
  return (
    <div className="grid w-64 gap-1">
      <h2 className="text-sm font-semibold">{t(`canvas.smartLayout.confirm.${scope}Title`)}</h2>
      <p className="text-xs text-fg-secondary">{interpolateMessage(t('canvas.smartLayout.confirm.description'), { count: nodeCount })}</p>
      <div className="mt-3 flex justify-end gap-2">
        <Button type="button" variant="secondary" size="sm" onClick={onCancel}>
          {t('common.actions.cancel')}
        </Button>
        <Button type="button" size="sm" onClick={onConfirm}>
          {t('canvas.smartLayout.confirm.action')}
        </Button>
      </div>
    </div>
  )
}

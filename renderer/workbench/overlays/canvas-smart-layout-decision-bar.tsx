import { Button } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { CanvasChromeBar } from '../chrome/canvas-chrome-bar'

export interface CanvasSmartLayoutDecisionBarProps {
  open: boolean
  onKeep: () => void
  onDiscard: () => void
}

/** Asks about a layout that is on the canvas already. */
export function CanvasSmartLayoutDecisionBar({ open, onKeep, onDiscard }: CanvasSmartLayoutDecisionBarProps) {
  const { t } = useI18n()
  if (!open) return null
  return (
    <CanvasChromeBar role="status" className="fixed bottom-18 left-1/2 z-50 -translate-x-1/2">
      <span className="px-3 text-sm">{t('canvas.smartLayout.decision.message')}</span>
      <Button type="button" variant="secondary" onClick={onDiscard}>
        {t('canvas.smartLayout.decision.discard')}
      </Button>
      <Button type="button" className="ml-1" onClick={onKeep}>
        {t('canvas.smartLayout.decision.keep')}
      </Button>
    </CanvasChromeBar>
  )
}

import { Button } from '../../foundation/controls'
import { CutText } from '../../foundation/page-chrome'
import { CanvasChromeBar } from '../chrome/canvas-chrome-bar'

export interface CanvasViewportRecoveryPromptProps {
  message: string
  actionLabel: string
  onRecover: () => void
}

/** Leads back to the nodes. */
export function CanvasViewportRecoveryPrompt({ message, actionLabel, onRecover }: CanvasViewportRecoveryPromptProps) {
  return (
    <CanvasChromeBar role="status" className="fixed bottom-18 left-1/2 z-(--z-canvas-chrome) max-w-120 -translate-x-1/2 rounded-full">
      <CutText className="px-3 text-sm text-fg-secondary">{message}</CutText>
      <Button type="button" variant="secondary" round onClick={onRecover}>
        {actionLabel}
      </Button>
    </CanvasChromeBar>
  )
}

/*
 * Lays a hint and a start button over the whole canvas. It holds no state; the button only calls
 * onCreateStoryScript, and the owner decides when the invitation is shown.
 */
import { ArrowRight, MousePointerClick, ScrollText } from 'lucide-react'
import { Button } from '../foundation/controls'
import { useI18n } from '../foundation/texts/i18n'
import './canvas-empty-state.css'

/** Invites the first node. Everything but the button lets the pointer through to the canvas. */
export function CanvasEmptyState({ onCreateStoryScript }: { onCreateStoryScript: () => void }) {
  const { t } = useI18n()
  // The layer spans the canvas, so it has to switch pointer events off, or drops and right-clicks
  // would stop at it. The button switches them on again for itself, since the setting is
  // inherited.
  return (
    <div className="pointer-events-none absolute inset-0 grid place-content-center justify-items-center gap-4 p-8 text-center">
      <p className="flex items-center gap-2 text-sm text-fg-secondary">
        <span className="canvas-empty-pointer">
          <MousePointerClick size={18} aria-hidden />
        </span>
        {t('canvas.emptyState.hint')}
      </p>
      <Button
        variant="outline"
        size="xl"
        className="pointer-events-auto"
        iconLeft={<ScrollText aria-hidden />}
        iconRight={<ArrowRight className="canvas-empty-arrow" aria-hidden />}
        onClick={onCreateStoryScript}
      >
        {t('canvas.emptyState.storyScript')}
      </Button>
    </div>
  )
}

/*
 * Draws a magnet button that keeps no state of its own. The caller's flag picks the label, the
 * pressed state and the slash across the icon, so they change together once a press has gone
 * through the callback and a new flag comes back.
 */
import { Magnet } from 'lucide-react'
import { Button } from '../../foundation/controls'
import { ToolbarTooltip } from './toolbar-tooltip'

export interface CanvasSnapChromeProps {
  enabled: boolean
  enableLabel: string
  disableLabel: string
  onToggle: () => void
}

/** Turns the snapping of dragged nodes on and off. */
export function CanvasSnapChrome({ enabled, enableLabel, disableLabel, onToggle }: CanvasSnapChromeProps) {
  // Names what a press will do, not how things stand: while snapping is on, this is the label for
  // turning it off.
  const label = enabled ? disableLabel : enableLabel
  return (
    <ToolbarTooltip label={label} align="start">
      <Button
        type="button"
        variant="ghostSecondary"
        size="iconSm"
        aria-label={label}
        aria-pressed={enabled}
        onClick={onToggle}
        onPointerDown={(event) => event.stopPropagation()}
      >
        <span className="relative grid">
          <Magnet size={16} />
          {!enabled && <span aria-hidden className="absolute top-1/2 left-1/2 h-5 w-[1.6px] -translate-1/2 rotate-45 bg-current" />}
        </span>
      </Button>
    </ToolbarTooltip>
  )
}

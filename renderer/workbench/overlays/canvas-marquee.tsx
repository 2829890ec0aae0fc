import type { MarqueeSelection } from '../editor/editor-state'
import { normalizeRectFromPoints } from '../viewport/marquee-actions'
import './canvas-overlays.css'

export function CanvasMarquee({ selection }: { selection: Pick<MarqueeSelection, 'startScreen' | 'currentScreen'> }) {
  const { x, y, width, height } = normalizeRectFromPoints(selection.startScreen, selection.currentScreen)
  return <div data-canvas-marquee="" className="canvas-marquee" style={{ left: x, top: y, width, height }} />
}

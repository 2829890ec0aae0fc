import type { SnapGuide } from '#canvas/index'
import type { CanvasViewport } from '#schema/canvas/canvas-document'
import './canvas-overlays.css'

/** The lines along which something that is dragged has snapped. */
export function CanvasSnapGuides({ guides, viewport }: { guides: readonly SnapGuide[]; viewport: CanvasViewport }) {
  return guides.map((guide) => (
    <div key={`${guide.axis}:${guide.position}`} data-axis={guide.axis} className="canvas-snap-guide" style={placeGuide(guide, viewport)} />
  ))
}

function placeGuide({ axis, position, start, end }: SnapGuide, { x, y, zoom }: CanvasViewport) {
  const length = (end - start) * zoom
  if (axis === 'x') return { left: x + position * zoom, top: y + start * zoom, height: length }
  return { left: x + start * zoom, top: y + position * zoom, width: length }
}

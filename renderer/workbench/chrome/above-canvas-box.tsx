import { type ReactNode, useRef } from 'react'
import type { CanvasBox } from '#schema/canvas/canvas-bounds'
import { useEditorState } from '../editor/editor-context'
import { useDisplayedViewport } from '../viewport/use-displayed-viewport'
import { useDoubleClickShield } from './use-double-click-shield'

const GAP_PX = 12
/** Below the header of the page, with room for the panel. */
const LEAST_TOP_PX = 112
/** The rail stands at the left. */
const MARGIN_PX = { left: 80, right: 16 }

/** Follows the box, and stays in sight while any of it is. What opens for another node needs another key. */
export function AboveCanvasBox({ box, children }: { box: CanvasBox; children: ReactNode }) {
  const ref = useRef<HTMLDivElement>(null)
  useDoubleClickShield(ref)
  const { x, y, zoom } = useDisplayedViewport()
  const { width, height } = useEditorState((state) => state.viewportSize)
  const [left, top] = [x + box.x * zoom, y + box.y * zoom]
  const [right, bottom] = [left + box.width * zoom, top + box.height * zoom]
  if (right < 0 || bottom < 0 || left > width || top > height) return null

  // Percentages are of the panel's own size, which nobody has to measure then.
  const across = `clamp(${MARGIN_PX.left}px, ${Math.round((left + right) / 2)}px - 50%, ${width - MARGIN_PX.right}px - 100%)`
  return (
    <div
      ref={ref}
      className="absolute left-0 z-[calc(var(--z-canvas-chrome)+1)] w-max"
      style={{
        top: Math.max(LEAST_TOP_PX, top - GAP_PX),
        maxWidth: width - MARGIN_PX.left - MARGIN_PX.right,
        translate: `${across} -100%`,
      }}
    >
      {children}
    </div>
  )
}

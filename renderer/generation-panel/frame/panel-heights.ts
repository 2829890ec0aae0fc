import { type RefObject, useLayoutEffect, useState } from 'react'
import { LEAST_PANEL_HEIGHT, NODE_BOTTOM_PANEL_HEIGHT } from '../../workbench/viewport/focus-viewport'

export interface PanelHeights {
  /** With all of its text in sight. */
  wanted: number
  /** With a line or two of the text that gives way, and everything else whole. */
  least: number
}

/** Until the panel is on the screen. */
const USUAL: PanelHeights = { wanted: NODE_BOTTOM_PANEL_HEIGHT, least: LEAST_PANEL_HEIGHT }

/** Both stay the same however low the panel is made, so that its place can follow from them. */
export function usePanelHeights(panelRef: RefObject<HTMLElement | null>): PanelHeights {
  const [heights, setHeights] = useState(USUAL)
  useLayoutEffect(() => {
    const panel = panelRef.current
    if (!panel) return undefined
    const measure = () => panel.dataset.expanded !== 'true' && setHeights((before) => keepWithinRounding(before, measurePanel(panel)))
    measure()
    const observer = new ResizeObserver(measure)
    for (const element of [panel, ...panel.querySelectorAll(`${BODY}, ${GIVES_WAY}`)]) observer.observe(element)
    return () => observer.disconnect()
  }, [panelRef])
  return heights
}

const BODY = '.node-panel-body'
const GIVES_WAY = '.node-panel-prompt'

function measurePanel(panel: HTMLElement): PanelHeights {
  const field = panel.querySelector<HTMLElement>(GIVES_WAY)
  const whole = panel.offsetHeight + measureHidden(panel.querySelector(BODY))
  const spare = field ? field.offsetHeight - Number.parseFloat(getComputedStyle(field).minHeight) : 0
  return { wanted: whole + measureHidden(field), least: whole - spare }
}

const measureHidden = (scroller: Element | null) => (scroller ? scroller.scrollHeight - scroller.clientHeight : 0)

/** The browser tells whole pixels only, and a panel that grew and shrank by one would never come to rest. */
function keepWithinRounding(before: PanelHeights, now: PanelHeights): PanelHeights {
  const isSame = Math.abs(before.wanted - now.wanted) <= 2 && Math.abs(before.least - now.least) <= 2
  return isSame ? before : now
}

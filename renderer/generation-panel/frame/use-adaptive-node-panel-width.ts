import { type RefObject, useLayoutEffect, useState } from 'react'

/** The panel's padding and border on both sides, and the gap between its two groups of controls. */
const AROUND_CONTROLS = 26
const BETWEEN_CONTROLS = 16
/** The rail at the left, and a little air at the right. */
export const WINDOW_MARGIN = { left: 76, right: 12 }

const fitIntoWindow = (width: number) => Math.min(width, window.innerWidth - WINDOW_MARGIN.left - WINDOW_MARGIN.right)

/** As wide as the node, or as the controls where they need more, and never wider than the window. */
export function useAdaptiveNodePanelWidth(anchorWidth: number, controlsRef: RefObject<HTMLElement | null>): number {
  const [width, setWidth] = useState(() => fitIntoWindow(anchorWidth))
  useLayoutEffect(() => {
    const groups = [...(controlsRef.current?.children ?? [])]
    function measure() {
      const controls = groups.reduce((sum, { scrollWidth }) => sum + scrollWidth, AROUND_CONTROLS + BETWEEN_CONTROLS + groups.length)
      const next = fitIntoWindow(Math.max(anchorWidth, controls))
      setWidth((current) => (Math.abs(next - current) < 1 ? current : next))
    }
    measure()
    const observer = new ResizeObserver(measure)
    for (const group of groups) observer.observe(group)
    window.addEventListener('resize', measure)
    return () => {
      observer.disconnect()
      window.removeEventListener('resize', measure)
    }
  }, [anchorWidth, controlsRef])
  return width
}

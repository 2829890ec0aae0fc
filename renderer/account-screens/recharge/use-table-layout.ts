import { useEffect, useRef, useState } from 'react'
import { isEqual } from '#schema/is-equal'
import { collapsedModelRows, MAX_COLLAPSED_ROWS } from './package-rules'

export const ROW_HEIGHT = 36
const MIN_PAGE_WIDTH = 188

/** What the scroll area of the package table has room for. Measured at most once a frame. */
export function useTableLayout(videoCount: number, imageCount: number) {
  const area = useRef<HTMLDivElement>(null)
  const [layout, setLayout] = useState({
    collapsedRows: { video: MAX_COLLAPSED_ROWS, image: MAX_COLLAPSED_ROWS },
    canScroll: { previous: false, next: false },
  })

  useEffect(() => {
    const element = area.current
    const table = element?.firstElementChild
    if (!element || !table) return
    let frame = 0
    const measure = () => {
      const { scrollLeft, clientWidth, scrollWidth } = element
      const measured = {
        collapsedRows: collapsedModelRows(rowsWithRoom(element, table), { video: videoCount, image: imageCount }),
        canScroll: { previous: scrollLeft > 1, next: scrollLeft + clientWidth < scrollWidth - 1 },
      }
      setLayout((current) => (isEqual(current, measured) ? current : measured))
    }
    const schedule = () => {
      cancelAnimationFrame(frame)
      frame = requestAnimationFrame(measure)
    }
    const observer = new ResizeObserver(schedule)
    for (const observed of [element, table]) observer.observe(observed)
    element.addEventListener('scroll', schedule, { passive: true })
    return () => {
      cancelAnimationFrame(frame)
      observer.disconnect()
      element.removeEventListener('scroll', schedule)
    }
  }, [videoCount, imageCount])

  function scrollByPage(direction: 1 | -1) {
    area.current?.scrollBy({ left: direction * Math.max(MIN_PAGE_WIDTH, area.current.clientWidth * 0.75), behavior: 'smooth' })
  }
  return { area, scrollByPage, ...layout }
}

/**
 * All cards show the same rows, so one of them stands for all. Rows have one height: if the shown ones could change the
 * measure, a count that fits would call for another one, for ever.
 */
function rowsWithRoom(area: Element, table: Element): number {
  const rows = table.querySelector('.package-cards > *')?.querySelectorAll('[data-model-id]').length ?? 0
  return rows + Math.floor((area.clientHeight - table.clientHeight) / ROW_HEIGHT)
}

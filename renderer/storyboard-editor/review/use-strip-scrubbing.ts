import { type ComponentProps, type PointerEvent, useRef } from 'react'

const DRAG_THRESHOLD_PX = 4

/** Handlers that let a strip be dragged sideways. The click that ends a drag activates nothing. */
export function useStripScrubbing(): ComponentProps<'div'> {
  const press = useRef<{ pointerId: number; x: number; scrollLeft: number }>(undefined)
  const hasDragged = useRef(false)
  function release({ pointerId }: PointerEvent) {
    if (press.current?.pointerId === pointerId) press.current = undefined
  }
  return {
    onPointerDown({ button, pointerId, clientX, currentTarget }) {
      if (button !== 0) return
      press.current = { pointerId, x: clientX, scrollLeft: currentTarget.scrollLeft }
      hasDragged.current = false
    },
    onPointerMove(event) {
      // A press that was released beside the strip never told it.
      if (press.current?.pointerId !== event.pointerId || event.buttons === 0) return
      const distance = event.clientX - press.current.x
      if (!hasDragged.current && Math.abs(distance) <= DRAG_THRESHOLD_PX) return
      if (!hasDragged.current) event.currentTarget.setPointerCapture(event.pointerId)
      hasDragged.current = true
      event.preventDefault()
      event.currentTarget.scrollLeft = press.current.scrollLeft - distance
    },
    onPointerUp: release,
    onPointerCancel: release,
    onClickCapture(event) {
      if (hasDragged.current) event.stopPropagation()
      hasDragged.current = false
    },
    // Nothing around the strip scrolls, so there is no default to prevent.
    onWheel({ deltaX, deltaY, currentTarget }) {
      if (Math.abs(deltaY) > Math.abs(deltaX)) currentTarget.scrollLeft += deltaY
    },
  }
}

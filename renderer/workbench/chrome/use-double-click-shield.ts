import { type RefObject, useLayoutEffect } from 'react'
import './canvas-chrome.css'

/** The systems' usual time between the presses of a double click, and how far the pointer may stray meanwhile. */
const DOUBLE_CLICK_MS = 500
const STILL_PX = 5

let lastPress: PointerEvent | undefined
window.addEventListener('pointerdown', (event) => (lastPress = event), { capture: true })

/**
 * For what opens over the canvas when a node is pressed. Where it opens under the pointer, a second press at once is still for the
 * node, and would otherwise hit a button that nobody has seen yet.
 */
export function useDoubleClickShield(ref: RefObject<HTMLElement | null>): void {
  useLayoutEffect(() => {
    const element = ref.current
    // However long ago: on a busy computer the second press may wait while the first is still being answered.
    const press = lastPress
    if (!element || !press) return undefined
    const follow = () => element.toggleAttribute('data-shielded', isAt(element, press))
    // It finds its place when it has measured itself.
    const observer = new MutationObserver(follow)
    const listening = new AbortController()
    const listen = { capture: true, signal: listening.signal }
    function end() {
      clearTimeout(timer)
      listening.abort()
      observer.disconnect()
      element?.removeAttribute('data-shielded')
    }
    let timer = setTimeout(end, DOUBLE_CLICK_MS)
    function renew() {
      clearTimeout(timer)
      timer = setTimeout(end, DOUBLE_CLICK_MS)
    }
    function move({ clientX, clientY }: PointerEvent) {
      if (press && Math.hypot(clientX - press.clientX, clientY - press.clientY) > STILL_PX) end()
    }
    follow()
    observer.observe(element, { attributeFilter: ['style'] })
    window.addEventListener('pointermove', move, listen)
    window.addEventListener('pointerdown', renew, listen)
    return end
  }, [ref])
}

function isAt(element: Element, { clientX, clientY }: PointerEvent): boolean {
  const { left, top, right, bottom } = element.getBoundingClientRect()
  return clientX > left - STILL_PX && clientX < right + STILL_PX && clientY > top - STILL_PX && clientY < bottom + STILL_PX
}

import type { MouseEvent } from 'react'
import type { CanvasNavigator } from './canvas-navigator'

/**
 * Nothing on the canvas takes the pointer while the wheel moves it. A press or a release ends that movement, and belongs to
 * what has come to lie under the pointer. The answered function hands them on before anybody else answers them.
 */
export function createReachMovedContent(navigator: CanvasNavigator) {
  let reached: Element | null = null
  return (event: MouseEvent) => {
    const { type, nativeEvent, isTrusted } = event
    if (!isTrusted) return
    // The mouse's own press follows that of the pointer.
    const isSecond = type === 'mousedown'
    if (!isSecond) reached = navigator.isTurnedByWheel ? endTurn(event) : null
    if (!reached) return
    event.stopPropagation()
    const copy = isSecond ? new window.MouseEvent(type, nativeEvent) : new PointerEvent(type, nativeEvent)
    // Who claims the pointer's press wants none of the mouse.
    if (!reached.dispatchEvent(copy)) event.preventDefault()
  }

  function endTurn({ clientX, clientY, currentTarget }: MouseEvent) {
    navigator.commitViewport()
    const element = document.elementFromPoint(clientX, clientY)
    return currentTarget.contains(element) ? element : null
  }
}

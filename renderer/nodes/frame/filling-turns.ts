import { useEffect, useState } from 'react'
import { flushSync } from 'react-dom'
import type { CanvasBox } from '#schema/canvas/canvas-bounds'
import type { CanvasViewport } from '#schema/canvas/canvas-document'
import { isSameViewport } from '#canvas/canvas-zoom'
import { useCanvasEditor } from '../../workbench/editor/editor-context'
import { perEditor } from '../../workbench/features/per-editor'
import { getViewportWorldCenter } from '../../workbench/viewport/canvas-render-plan'
import { getDisplayedViewport } from '../../workbench/viewport/displayed-viewport'

interface Turn {
  node: CanvasBox
  isVisible: boolean
  fill: () => void
}

/** Each time, the whole screen is drawn anew, which takes about as long as so many cards do. */
const CARDS_AT_A_TIME = 40
/** Others may have come into sight meanwhile. */
const LONGEST_WAIT_MS = 200

/**
 * On a canvas of thousands of nodes, hundreds of cards become due at once, and would hold the window for seconds. They take turns: those
 * in sight some with each frame, from the middle of the screen outwards, and the others when nothing else is to be done.
 */
const fillingTurns = perEditor((editor) => {
  const waiting = new Set<Turn>()
  let isScheduled = false
  let seen: CanvasViewport | undefined

  function schedule() {
    if (isScheduled || waiting.size === 0) return
    isScheduled = true
    if ([...waiting].some(({ isVisible }) => isVisible)) requestAnimationFrame(take)
    else requestIdleCallback(take, { timeout: LONGEST_WAIT_MS })
  }

  function take() {
    const shown = getDisplayedViewport(editor)
    // A canvas that moves needs the time for itself, and shows something else when it rests.
    const isResting = seen !== undefined && isSameViewport(seen, shown)
    seen = shown
    if (isResting) flushSync(() => listNext(shown).forEach(({ fill }) => fill()))
    // What the user has done meanwhile comes first.
    setTimeout(() => {
      isScheduled = false
      schedule()
    })
  }

  function listNext(shown: CanvasViewport): Turn[] {
    const { x, y } = getViewportWorldCenter(shown, editor.get().viewportSize)
    const distanceOf = ({ node }: Turn) => Math.hypot(node.x + node.width / 2 - x, node.y + node.height / 2 - y)
    const byUse = (first: Turn, second: Turn) =>
      Number(second.isVisible) - Number(first.isVisible) || distanceOf(first) - distanceOf(second)
    return [...waiting].toSorted(byUse).slice(0, CARDS_AT_A_TIME)
  }

  /** Answers how to give the turn up. */
  return function wait(turn: Turn): () => void {
    waiting.add(turn)
    schedule()
    return () => void waiting.delete(turn)
  }
})

/** Whether a node that is due to be drawn with what it holds is drawn so already. Once it is, it stays so until it is no longer due. */
export function useFillingTurn(node: CanvasBox, isDue: boolean, isUrgent: boolean, isVisible: boolean): boolean {
  const editor = useCanvasEditor()
  const [isFilled, setFilled] = useState(isDue && isUrgent)
  const { x, y, width, height } = node
  const isWaiting = isDue && !isUrgent && !isFilled
  useEffect(() => {
    if (!isWaiting) return
    return fillingTurns(editor)({ node: { x, y, width, height }, isVisible, fill: () => setFilled(true) })
  }, [editor, isWaiting, isVisible, x, y, width, height])
  if (isFilled ? !isDue : isDue && isUrgent) setFilled(!isFilled)
  return isDue && (isFilled || isUrgent)
}

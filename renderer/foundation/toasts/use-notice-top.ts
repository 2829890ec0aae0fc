import { useEffect, useState } from 'react'
import { useSonner } from 'sonner'

/** Below a workspace's header and the bar of the selected node, where the next step often is. */
const USUAL_TOP = 120
/** Of a notice with a line of description. */
const HEIGHT = 64
export const NOTICE_WIDTH = 420
const GAP = 12

/**
 * Where notices begin. One that would cover the title of an open dialog, or a name that is being corrected, stands above that, or below it
 * where that has no room.
 */
export function useNoticeTop(): number {
  const newest = useSonner().toasts[0]?.id
  const [top, setTop] = useState(USUAL_TOP)
  useEffect(() => {
    if (newest === undefined) return undefined
    // Whoever refuses a name gives its field the focus, too.
    const frame = requestAnimationFrame(() => setTop(findTop(USUAL_TOP)))
    // A dialog may open below a notice. When it closes, nobody wants to look for the notice elsewhere.
    const observer = new MutationObserver(() => setTop(findTop))
    observer.observe(document.body, { childList: true })
    return () => {
      cancelAnimationFrame(frame)
      observer.disconnect()
    }
  }, [newest])
  return top
}

interface Strip {
  top: number
  bottom: number
}

function findTop(now: number): number {
  const strips = [...findDialogHead(), ...findFields()]
  const isFree = (top: number) => strips.every((strip) => strip.bottom <= top || strip.top >= top + HEIGHT)
  const isInWindow = (top: number) => top >= GAP && top + HEIGHT <= window.innerHeight
  const places = [now, ...strips.map(({ top }) => top - GAP - HEIGHT), ...strips.map(({ bottom }) => bottom + GAP)]
  return places.find((top) => isInWindow(top) && isFree(top)) ?? now
}

/** From its upper edge, which a notice shouldn't cross, to the end of its title. */
function findDialogHead(): Strip[] {
  const title = [...document.querySelectorAll('.dialog[data-state="open"] .dialog-title')].at(-1)
  const dialog = title?.closest('.dialog')
  return title && dialog ? [{ top: dialog.getBoundingClientRect().top, bottom: title.getBoundingClientRect().bottom }] : []
}

/** What is marked as wrong, or typed on one line, with what its field says of it. */
function findFields(): Strip[] {
  const fields = [...document.querySelectorAll('[aria-invalid="true"], input:focus')]
  const boxes = fields.map((field) => (field.closest('[data-slot=field]') ?? field).getBoundingClientRect())
  const [left, right] = [-1, 1].map((side) => (window.innerWidth + side * NOTICE_WIDTH) / 2) as [number, number]
  return boxes.filter((box) => box.height > 0 && box.left < right && box.right > left)
}

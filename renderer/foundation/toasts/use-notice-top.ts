import { useEffect, useState } from 'react'
import { useSonner } from 'sonner'

/** Below a workspace's header and the bar of the selected node, where the next step often is. */
const USUAL_TOP = 120
/** Of a notice with a line of description, and the gaps around it. */
const HEIGHT = 76
const GAP = 12

/** Where notices begin. One that would cover the title of an open dialog stands above the dialog, or below the title where that has no room. */
export function useNoticeTop(): number {
  const hasNotices = useSonner().toasts.length > 0
  const [top, setTop] = useState(USUAL_TOP)
  useEffect(() => {
    if (!hasNotices) return undefined
    const frame = requestAnimationFrame(() => setTop(findTop(USUAL_TOP)))
    // A dialog may open below a notice. When it closes, nobody wants to look for the notice elsewhere.
    const observer = new MutationObserver(() => setTop(findTop))
    observer.observe(document.body, { childList: true })
    return () => {
      cancelAnimationFrame(frame)
      observer.disconnect()
    }
  }, [hasNotices])
  return top
}

function findTop(now: number): number {
  const title = [...document.querySelectorAll('.dialog[data-state="open"] .dialog-title')].at(-1)
  const dialog = title?.closest('.dialog')?.getBoundingClientRect()
  if (!title || !dialog) return now
  const { top, bottom } = title.getBoundingClientRect()
  if (bottom <= now || top >= now + HEIGHT) return now
  return dialog.top >= GAP + HEIGHT ? GAP : bottom + GAP
}

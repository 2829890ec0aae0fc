import { useEffect, useRef } from 'react'

// Long enough to cross a trigger on the way elsewhere without opening it, and to cross the gap to its content without closing it.
const OPEN_DELAY_MS = 120
const CLOSE_DELAY_MS = 180

interface HoverDisclosureProps {
  enabled: boolean
  open: boolean
  onOpen: () => void
}

/** Opens a surface when the pointer rests on its trigger and closes it some time after the pointer has gone. */
export function useHoverDisclosure({ enabled, open, onOpen }: HoverDisclosureProps) {
  const opening = useRef<number>(undefined)
  const closing = useRef<number>(undefined)
  const latest = useRef({ enabled, open, onOpen })
  /** On a busy page the pointer can be gone before the surface that it has opened is drawn. */
  const isOpening = useRef(false)
  useEffect(() => {
    latest.current = { enabled, open, onOpen }
    if (open) isOpening.current = false
  })
  useEffect(
    () => () => {
      window.clearTimeout(opening.current)
      window.clearTimeout(closing.current)
    },
    [enabled],
  )

  const cancelOpen = () => window.clearTimeout(opening.current)
  const cancelClose = () => window.clearTimeout(closing.current)
  return {
    scheduleOpen: () => {
      cancelClose()
      cancelOpen()
      if (!enabled || open) return
      opening.current = window.setTimeout(() => {
        if (!latest.current.enabled || latest.current.open) return
        isOpening.current = true
        latest.current.onOpen()
      }, OPEN_DELAY_MS)
    },
    scheduleClose: (close: () => void) => {
      cancelOpen()
      cancelClose()
      if (enabled && (latest.current.open || isOpening.current)) closing.current = window.setTimeout(close, CLOSE_DELAY_MS)
    },
    cancelOpen,
    cancelClose,
  }
}

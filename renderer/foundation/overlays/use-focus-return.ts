import { useRef } from 'react'

interface FocusHandlers {
  onOpenAutoFocus?: ((event: Event) => void) | undefined
  onCloseAutoFocus?: ((event: Event) => void) | undefined
}

/** For a dialog that took the place of another: from where that one was opened. */
const openedFrom = new WeakMap<Element, HTMLElement>()

/** A dialog gives the focus back to where it was, also one that was opened by no trigger of its own. */
export function useFocusReturn({ onOpenAutoFocus, onCloseAutoFocus }: FocusHandlers): Required<FocusHandlers> {
  // A field with `autoFocus` takes the focus before the dialog tells that it opens.
  const before = useRef(document.activeElement)
  return {
    onOpenAutoFocus(event) {
      before.current = document.activeElement
      onOpenAutoFocus?.(event)
    },
    onCloseAutoFocus(event) {
      onCloseAutoFocus?.(event)
      const origin = before.current?.isConnected ? before.current : openedFrom.get(event.currentTarget as Element)
      if (event.defaultPrevented || !(origin instanceof HTMLElement) || !origin.isConnected) return
      event.preventDefault()
      const { activeElement } = document
      if (activeElement === document.body) return origin.focus({ preventScroll: true })
      // What the dialog led to has the focus already.
      const next = activeElement?.closest('[role="dialog"], [role="alertdialog"]')
      if (next) openedFrom.set(next, origin)
    },
  }
}

import { useRef } from 'react'

interface FocusHandlers {
  onOpenAutoFocus?: ((event: Event) => void) | undefined
  onCloseAutoFocus?: ((event: Event) => void) | undefined
}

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
      const origin = before.current
      if (event.defaultPrevented || !(origin instanceof HTMLElement) || !origin.isConnected) return
      event.preventDefault()
      // What the dialog led to may have the focus already.
      if (document.activeElement === document.body) origin.focus({ preventScroll: true })
    },
  }
}

import { useRef } from 'react'

interface FocusHandlers {
  onOpenAutoFocus?: ((event: Event) => void) | undefined
  onCloseAutoFocus?: ((event: Event) => void) | undefined
}

/** For a dialog that took the place of another: from where that one was opened. */
const openedFrom = new WeakMap<Element, HTMLElement>()

/** The item of a menu goes with it, so what opened the menu stands for it. */
function openerOf(element: Element | null): Element | null {
  const menu = element?.closest('[role="menu"]')
  return menu ? openerOf(document.getElementById(menu.getAttribute('aria-labelledby') ?? '')) : element
}

/** A dialog gives the focus back to where it was, also one that was opened by no trigger of its own. */
export function useFocusReturn({ onOpenAutoFocus, onCloseAutoFocus }: FocusHandlers): Required<FocusHandlers> {
  // A field with `autoFocus` takes the focus before the dialog tells that it opens.
  const before = useRef(document.activeElement)
  return {
    onOpenAutoFocus(event) {
      before.current = openerOf(document.activeElement)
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

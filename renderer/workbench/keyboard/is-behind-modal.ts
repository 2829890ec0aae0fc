import { isImageFullscreenOverlayOpen } from '../../foundation/overlays'
import { NONMODAL_PANEL } from '../clipboard/is-canvas-editable-event'

/**
 * Whether something is open that takes all keys and pastes, so that none of them may reach the canvas beneath. Nothing has to
 * ask for it: modal dialogs and menus hide the rest of the page from assistive technology, and the others are seen to cover it.
 */
export function isBehindModal(): boolean {
  const hidden = ':is([aria-hidden="true"], [inert])'
  const covering = `${hidden} main, main${hidden}, .expandable-panel[data-expanded="true"]`
  return isImageFullscreenOverlayOpen() || document.querySelector(covering) !== null || isPageCovered()
}

/** What a closed dialog leaves behind while it fades. Whoever undoes what they have just confirmed there is as quick as that. */
const FADING = '.modal-overlay[data-state="closed"]'

/** By something fixed that lies over its middle and takes most of the window. */
function isPageCovered(): boolean {
  const page = document.querySelector('main')
  const atMiddle = page ? document.elementsFromPoint(innerWidth / 2, innerHeight / 2) : []
  let element = atMiddle.find((candidate) => !candidate.matches(FADING)) ?? null
  if (element?.closest(NONMODAL_PANEL)) return false
  for (; element && !element.contains(page); element = element.parentElement) {
    if (getComputedStyle(element).position !== 'fixed') continue
    const { width, height } = element.getBoundingClientRect()
    if (width * height > (innerWidth * innerHeight) / 2) return true
  }
  return false
}

import { isImageFullscreenOverlayOpen } from '../../foundation/overlays'
import { FADING_SURFACE, NONMODAL_PANEL, OPEN_SURFACE } from '../clipboard/is-canvas-editable-event'

/**
 * Whether something is open that takes all keys and pastes, so that none of them may reach the canvas beneath. Nothing has to
 * ask for it: modal dialogs and menus hide the rest of the page from assistive technology, and the others are seen to cover it.
 */
export function isBehindModal(): boolean {
  const has = (selector: string) => document.querySelector(selector) !== null
  const hidden = ':is([aria-hidden="true"], [inert])'
  // The page stays hidden until a closed dialog has faded.
  const isHidden = has(`${hidden} main, main${hidden}`) && (has(OPEN_SURFACE) || !has(FADING_SURFACE))
  return isImageFullscreenOverlayOpen() || isHidden || has('.expandable-panel[data-expanded="true"]') || isPageCovered()
}

/** By something fixed that lies over its middle and takes most of the window. */
function isPageCovered(): boolean {
  const page = document.querySelector('main')
  const atMiddle = page ? document.elementsFromPoint(innerWidth / 2, innerHeight / 2) : []
  let element = atMiddle.find((candidate) => !candidate.closest(FADING_SURFACE)) ?? null
  if (element?.closest(NONMODAL_PANEL)) return false
  for (; element && !element.contains(page); element = element.parentElement) {
    if (getComputedStyle(element).position !== 'fixed') continue
    const { width, height } = element.getBoundingClientRect()
    if (width * height > (innerWidth * innerHeight) / 2) return true
  }
  return false
}

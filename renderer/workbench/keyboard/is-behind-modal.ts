import { isImageFullscreenOverlayOpen } from '../../foundation/overlays'

/**
 * Whether something is open that takes all keys and pastes, so that none of them may reach the canvas beneath: modal dialogs
 * and menus hide the rest of the page from assistive technology.
 */
export function isBehindModal(): boolean {
  const hidden = ':is([aria-hidden="true"], [inert])'
  return isImageFullscreenOverlayOpen() || document.querySelector(`${hidden} main, main${hidden}`) !== null
}

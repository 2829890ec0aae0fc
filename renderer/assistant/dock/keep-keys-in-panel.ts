import { NONMODAL_PANEL } from '../../workbench/clipboard/is-canvas-editable-event'
import { focusPrompt } from '../composer/focus-prompt'

/**
 * A control that is disabled while its request runs drops the focus to the page, where Backspace deletes the selected node.
 * Until the user goes elsewhere, the next key brings the focus back. Answers how to stop.
 */
export function keepKeysInPanel(): () => void {
  let surface: HTMLElement | null = null
  function note({ target }: Event) {
    surface = target instanceof Element ? target.closest<HTMLElement>(NONMODAL_PANEL) : null
  }
  function reclaim({ key }: KeyboardEvent) {
    // Tab goes on from where the focus was.
    if (!surface || key === 'Tab' || document.activeElement !== document.body) return
    if (surface.isConnected) surface.focus({ preventScroll: true })
    else focusPrompt()
  }
  const listening = new AbortController()
  const options = { capture: true, signal: listening.signal }
  window.addEventListener('focusin', note, options)
  window.addEventListener('pointerdown', note, options)
  window.addEventListener('keydown', reclaim, options)
  return () => listening.abort()
}

const EDITABLE = [
  'textarea',
  'select',
  // Buttons, sliders and the like take no text, so shortcuts go on working after a click on one.
  `input${['button', 'submit', 'reset', 'image', 'checkbox', 'radio', 'file', 'color', 'range'].map((type) => `:not([type=${type}])`).join('')}`,
  '[role=textbox]',
  '[role=searchbox]',
].join(',')

/** A panel that leaves the canvas in use, and keeps for itself only what happens inside it. */
export const NONMODAL_PANEL = '[data-canvas-nonmodal]'

const surfaceIn = (state: 'open' | 'closed') =>
  `:is([role="dialog"], [role="alertdialog"], [role="menu"], [role="listbox"])[data-state="${state}"]`

export const OPEN_SURFACE = surfaceIn('open')
/** What is closed and only fades. Whoever undoes what they have just done there is as quick as that, so it keeps no keys. */
export const FADING_SURFACE = `${surfaceIn('closed')}, .modal-overlay[data-state="closed"]`

/** Whether a shortcut or a paste belongs to a text field, a panel or the like, and not to the canvas. */
export function isCanvasEditableEvent(event: Event): boolean {
  if (document.activeElement?.closest(NONMODAL_PANEL)) return true
  return [...event.composedPath(), event.target, document.activeElement].some(isCanvasEditableTarget)
}

export function isCanvasEditableTarget(target: unknown): boolean {
  return (
    target instanceof Element &&
    !target.closest(FADING_SURFACE) &&
    (target.matches(EDITABLE) || (target instanceof HTMLElement && target.isContentEditable))
  )
}

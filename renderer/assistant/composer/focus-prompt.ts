/** For a control that is about to go. The focus would fall to the canvas, where Backspace deletes the selected node. */
export function focusPrompt(): void {
  document.querySelector<HTMLElement>('[data-assistant-composer] [contenteditable="true"]')?.focus({ preventScroll: true })
}

/** For `onEscapeKeyDown`. The Escape that ends a Chinese or Japanese composition belongs to the input method and closes nothing. */
export const unlessComposing = (answer: ((event: KeyboardEvent) => void) | undefined) => (event: KeyboardEvent) => {
  if (event.isComposing) event.preventDefault()
  else answer?.(event)
}

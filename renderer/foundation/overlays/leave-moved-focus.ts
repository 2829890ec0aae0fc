/**
 * For `onCloseAutoFocus`. While a surface fades out, its item may lead elsewhere, such as into the field that renames
 * something, or the user may have begun to type. The focus then stays there instead of going back to what opened the surface.
 */
export function leaveMovedFocus(event: Event): void {
  if (document.activeElement !== document.body) event.preventDefault()
}

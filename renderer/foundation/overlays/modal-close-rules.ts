import { isImageFullscreenOverlayOpen } from './image-fullscreen'

type CloseHandler<Event> = ((event: Event) => void) | undefined

/** Decides whether Escape or a press outside may close a dialog or drawer. What nobody cancels closes it. */
export function guardModalClose<E extends Event>(event: E, closeOnInteractOutside: boolean, callerHandler: CloseHandler<E>): void {
  if (isImageFullscreenOverlayOpen()) {
    event.preventDefault()
    event.stopPropagation()
    return
  }
  if (!closeOnInteractOutside) event.preventDefault()
  callerHandler?.(event)
}

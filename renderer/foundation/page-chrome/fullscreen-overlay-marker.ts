let openCount = 0
let removal: ReturnType<typeof setTimeout> | undefined

/**
 * Tells the dialogs and drawers beneath that an image fills the window. Answers what ends that: one turn after the last image
 * has closed, because the key press that closed it is still on its way to them.
 */
export function markFullscreenOverlayOpen(): () => void {
  clearTimeout(removal)
  openCount += 1
  document.body.dataset.imageFullscreenOpen = 'true'
  return () => {
    openCount = Math.max(0, openCount - 1)
    if (openCount > 0) return
    clearTimeout(removal)
    removal = setTimeout(() => {
      if (openCount === 0) delete document.body.dataset.imageFullscreenOpen
    })
  }
}

let scrollLocks = 0
let scrollBefore = ''

/** Answers what lets the page scroll again as it did before the first lock. */
export function lockBodyScroll(): () => void {
  const { style } = document.body
  if (scrollLocks === 0) scrollBefore = style.overflow
  scrollLocks += 1
  style.overflow = 'hidden'
  return () => {
    scrollLocks -= 1
    if (scrollLocks === 0) style.overflow = scrollBefore
  }
}

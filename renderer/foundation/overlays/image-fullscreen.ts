/** While an image fills the window, Escape and presses belong to it and not to the dialog or drawer beneath. */
export const isImageFullscreenOverlayOpen = () => document.body.dataset.imageFullscreenOpen === 'true'

/**
 * Many parts of the page keep presses from what lies beneath them. React then ends a press at its root, short of the document,
 * where open panels, menus and lists listen for presses outside them: they stayed open, and took the next press for one inside.
 * So what React has handled still goes on to the document.
 */
window.addEventListener(
  'pointerdown',
  (press) => {
    const stop = press.stopPropagation.bind(press)
    press.stopPropagation = () => {
      if (press.eventPhase !== Event.BUBBLING_PHASE) stop()
    }
  },
  true,
)

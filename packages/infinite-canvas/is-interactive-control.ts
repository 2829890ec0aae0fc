const CONTROLS = 'button, input, textarea, select, [contenteditable="true"]'

/** Whether a press there is for a control of the node, rather than for the node. */
export const isInteractiveControl = (target: EventTarget) => target instanceof Element && target.closest(CONTROLS) !== null

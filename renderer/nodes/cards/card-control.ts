import type { MouseEvent, SyntheticEvent } from 'react'

const stop = (event: SyntheticEvent) => event.stopPropagation()

/** A card's button: pressing it neither selects nor moves nor opens the node. Without an action it can't be pressed. */
export function cardControl(action: (() => void) | undefined) {
  return {
    onPointerDown: stop,
    onDoubleClick: stop,
    disabled: !action,
    onClick: (event: MouseEvent) => {
      event.stopPropagation()
      action?.()
    },
  }
}

/** Looks like a card's button and is none: nobody can press, focus or hear it. */
export const INERT_CONTROL = { inert: true, 'aria-hidden': true } as const

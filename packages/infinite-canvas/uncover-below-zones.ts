import type { PointerEvent } from 'react'

const ZONE = '.canvas-hover-zone'
const COVERED = '.connection-group, .canvas-node'
export const OPEN_ZONES = 'data-hover-zones-open'

/**
 * The zones beside nodes reach over the connections, and as far as the next node. What lies below the pointer there goes
 * first: the zones let the pointer through until it is beside it again.
 */
export function uncoverBelowZones({ currentTarget: root, target, clientX, clientY, buttons }: PointerEvent<HTMLElement>) {
  if (buttons !== 0 || !(target instanceof Element)) return
  const isOpen = root.hasAttribute(OPEN_ZONES)
  if (!isOpen && !target.matches(ZONE)) return
  const below = isOpen ? target : document.elementsFromPoint(clientX, clientY).find((element) => !element.matches(ZONE))
  const isCovered = below?.closest(COVERED) != null
  if (isCovered !== isOpen) root.toggleAttribute(OPEN_ZONES, isCovered)
}

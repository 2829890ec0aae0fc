import type { PointerEvent } from 'react'

const ZONE = '.canvas-hover-zone'
const PORT = '.canvas-connection-port'
/** What the zones let the pointer through to: "connection" or "node". */
const UNCOVERED = 'data-uncovered'
/** How near the middle of a connection the pointer must be, in widths of a port. There is the button that cuts it. */
const MIDDLE = 0.4

/**
 * The zones beside nodes reach over the connections, and as far as the next node. What lies below the pointer there goes
 * first: the zones let the pointer through until it is beside it again. Ports come towards the pointer, and would keep it from
 * short connections; they make way for their middle.
 */
export function uncoverBelowZones({ currentTarget: root, target, clientX, clientY, buttons }: PointerEvent<HTMLElement>) {
  if (buttons !== 0 || !(target instanceof Element)) return
  const uncovered = root.getAttribute(UNCOVERED)
  const isPort = target.matches(PORT)
  if (!uncovered && !isPort && !target.matches(ZONE)) return
  const below = isPort || target.matches(ZONE) ? findBelowZones(clientX, clientY) : target
  const next = isPort && !isAtMiddle(below, clientX, MIDDLE * target.getBoundingClientRect().width) ? 'node' : kindOf(below)
  if (next === uncovered) return
  if (next) root.setAttribute(UNCOVERED, next)
  else root.removeAttribute(UNCOVERED)
}

/** Whether the pointer has come upon a node's zone where it lies over another node. */
export function isZoneOverNode({ target, clientX, clientY }: PointerEvent<HTMLElement>): boolean {
  return target instanceof Element && target.matches(ZONE) && kindOf(findBelowZones(clientX, clientY)) === 'node'
}

const findBelowZones = (x: number, y: number) => document.elementsFromPoint(x, y).find((element) => !element.matches(`${ZONE}, ${PORT}`))

function kindOf(element: Element | undefined) {
  if (element?.closest('.connection-group')) return 'connection'
  return element?.closest('.canvas-node') ? 'node' : null
}

function isAtMiddle(connection: Element | undefined, x: number, reach: number): boolean {
  if (kindOf(connection) !== 'connection') return false
  const { left, right } = connection!.getBoundingClientRect()
  return Math.abs(x - (left + right) / 2) < reach
}

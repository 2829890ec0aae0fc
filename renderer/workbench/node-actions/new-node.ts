import { rectsIntersect } from '#schema/canvas/layout/canvas-selection'
import { derivedModuleGap } from '#schema/canvas/layout/layout-gaps'
import type { CanvasPoint } from '#canvas/canvas-point'
import type { CanvasBox, CanvasSize } from '#schema/canvas/canvas-bounds'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { createWindowFromModule } from '#schema/canvas/create-window-from-module'
import { findDuplicateName } from '#schema/entity-names'
import type { JsonRecord } from '#schema/record-reading'
import { getShownNodeType } from '../node-types/node-definitions'
import type { ModuleDefinition } from '../node-types/module-definition'

interface NewNodeOptions {
  /** Takes the place of the type's initial data. */
  data?: JsonRecord | undefined
  title?: string | undefined
}

/** A node above all others. Guide boards are stored as image nodes. */
export function createNode(
  definition: ModuleDefinition,
  position: CanvasPoint,
  windows: readonly CanvasWindow[],
  { data, title }: NewNodeOptions = {},
): CanvasWindow {
  const node = createWindowFromModule(definition, position, getTopZIndex(windows) + 1)
  const type = definition.type === 'storyboard-guide-board' ? 'image-generation' : definition.type
  return { ...node, type, title: title || node.title, data: data ?? node.data }
}

export function getTopZIndex(windows: readonly Pick<CanvasWindow, 'zIndex'>[]): number {
  return windows.reduce((top, { zIndex }) => Math.max(top, zIndex), 0)
}

/** "Image3": the type and a number that no other node of the type has. */
export function createDefaultNodeTitle(
  { type, title }: Pick<ModuleDefinition, 'type' | 'title'>,
  windows: readonly CanvasWindow[],
): string {
  const isBoard = type === 'storyboard-guide-board'
  const siblings = windows
    .filter((window) => (isBoard ? getShownNodeType(window) : window.type) === type)
    .map((window) => ({ id: window.id, name: window.title }))
  let number = siblings.length + 1
  while (findDuplicateName(siblings, `${title}${number}`)) number += 1
  return `${title}${number}`
}

// World units around a node. The gap is the larger one, so that a node that moved beyond another never touches it again.
const TITLE_ROOM = 28
const FREE_GAP = 48

const STEP = 36
const TRIES = 20
const TRIES_BELOW_EACH_OTHER = 6

/** The wanted place, or the next one straight to a side of it where the node covers no other. Rows grow to the right first, as one reads. */
export function findFreePosition(wanted: CanvasPoint, { width, height }: CanvasSize, taken: readonly CanvasBox[]): CanvasPoint {
  const findCovered = ({ x, y }: CanvasPoint) => {
    const room = { x: x - TITLE_ROOM, y: y - TITLE_ROOM, width: width + 2 * TITLE_ROOM, height: height + 2 * TITLE_ROOM }
    return taken.find((box) => rectsIntersect(box, room))
  }
  const sides: { farness: number; moveBeyond: (covered: CanvasBox) => Partial<CanvasPoint> }[] = [
    { farness: 1, moveBeyond: (covered) => ({ x: covered.x + covered.width + FREE_GAP }) },
    { farness: 2, moveBeyond: (covered) => ({ y: covered.y + covered.height + FREE_GAP }) },
    { farness: 2, moveBeyond: (covered) => ({ x: covered.x - width - FREE_GAP }) },
    { farness: 3, moveBeyond: (covered) => ({ y: covered.y - height - FREE_GAP }) },
  ]
  const places = sides.map(({ farness, moveBeyond }) => {
    let place = wanted
    for (let covered = findCovered(place); covered; covered = findCovered(place)) place = { ...place, ...moveBeyond(covered) }
    return { place, distance: farness * (Math.abs(place.x - wanted.x) + Math.abs(place.y - wanted.y)) }
  })
  return places.reduce((nearest, next) => (next.distance < nearest.distance ? next : nearest)).place
}

/** A free place for what is made from a node: to its right, else a little lower and further on. */
export function findAvailableDerivedModulePosition(source: CanvasBox, size: CanvasSize, windows: readonly CanvasBox[]): CanvasPoint {
  const preferred = { x: source.x + source.width + derivedModuleGap, y: source.y }
  for (let attempt = 0; attempt < TRIES; attempt += 1) {
    const x = preferred.x + Math.floor(attempt / TRIES_BELOW_EACH_OTHER) * (size.width + STEP)
    const y = preferred.y + (attempt % TRIES_BELOW_EACH_OTHER) * STEP
    if (!windows.some((window) => rectsIntersect(window, { x, y, ...size }))) return { x, y }
  }
  return preferred
}

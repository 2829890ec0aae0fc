import { rectsIntersect } from '#interface-rules/layout/canvas-selection'
import { findFreePosition } from '#schema/canvas/free-position'
import { derivedModuleGap } from '#schema/canvas/layout/layout-gaps'
import { createUniqueCompositionTitle } from '#schema/canvas/layout/script-composition'
import type { CanvasPoint } from '#canvas/canvas-point'
import type { CanvasBox, CanvasSize } from '#schema/canvas/canvas-bounds'
import type { CanvasDocument, CanvasWindow } from '#schema/canvas/canvas-document'
import { createWindowFromModule } from '#schema/canvas/create-window-from-module'
import { readStoryboardFormat } from '#schema/canvas/script-videos/storyboard-format'
import { findDuplicateName } from '#schema/entity-names'
import { VIDEO_ASPECT_RATIO_IDS } from '#schema/production/shots/shot-generation-contract'
import { type JsonRecord, readEnum } from '#schema/record-reading'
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
  return { ...node, type, title: title || node.title, data: data ?? { ...node.data, ...followFormat(definition, node, windows) } }
}

/** New pictures and clips go with the storyboards that the project has. */
function followFormat({ type }: ModuleDefinition, { data }: CanvasWindow, windows: readonly CanvasWindow[]): JsonRecord {
  const isFree = type === 'image-generation' || type === 'video-generation'
  return isFree ? { aspectRatioId: readStoryboardFormat(windows, '', readEnum(data, VIDEO_ASPECT_RATIO_IDS, 'aspectRatioId')) } : {}
}

export function getTopZIndex(windows: readonly Pick<CanvasWindow, 'zIndex'>[]): number {
  return windows.reduce((top, { zIndex }) => Math.max(top, zIndex), 0)
}

/** "Image3": the type and a number that no other node of the type has. Films are called the same whoever makes them. */
export function createDefaultNodeTitle(
  { type, title }: Pick<ModuleDefinition, 'type' | 'title'>,
  windows: readonly CanvasWindow[],
): string {
  if (type === 'composition') return createUniqueCompositionTitle(title, windows)
  const isBoard = type === 'storyboard-guide-board'
  const siblings = windows
    .filter((window) => (isBoard ? getShownNodeType(window) : window.type) === type)
    .map((window) => ({ id: window.id, name: window.title }))
  let number = siblings.length + 1
  while (findDuplicateName(siblings, `${title}${number}`)) number += 1
  return `${title}${number}`
}

/** Where something shall go on the canvas. */
export interface WantedPlace extends CanvasPoint {
  /** Nobody has chosen exactly this place, so what comes lies beside what is there. */
  stepsAside?: boolean
}

export function settlePlace({ x, y, stepsAside }: WantedPlace, size: CanvasSize, { windows, groups }: CanvasDocument): CanvasPoint {
  return stepsAside ? findFreePosition({ x, y }, size, [...windows, ...groups]) : { x, y }
}

const STEP = 36
const TRIES = 20
const TRIES_BELOW_EACH_OTHER = 6

/** A free place for what is made from a node: to its right, else a little lower and further on. */
export function findAvailableDerivedModulePosition(
  source: CanvasBox,
  { width, height }: CanvasSize,
  taken: readonly CanvasBox[],
): CanvasPoint {
  const preferred = { x: source.x + source.width + derivedModuleGap, y: source.y }
  for (let attempt = 0; attempt < TRIES; attempt += 1) {
    const x = preferred.x + Math.floor(attempt / TRIES_BELOW_EACH_OTHER) * (width + STEP)
    const y = preferred.y + (attempt % TRIES_BELOW_EACH_OTHER) * STEP
    if (!taken.some((box) => rectsIntersect(box, { x, y, width, height }))) return { x, y }
  }
  return findFreePosition(preferred, { width, height }, taken)
}

import { WORLD_ASSET_KINDS, type WorldAssetKind } from '../../records/world'
import type { GeneratedScript } from '../../production/generated-script'
import { type CanvasBox, type CanvasSize, getBoundsForItems, rectsIntersect } from '../canvas-bounds'
import type { CanvasWindow } from '../canvas-document'
import { groupFramePadding } from '../canvas-group-rules'
import { indexWindows } from '../canvas-index'
import { type ArrangementMode, type CanvasPosition, getArrangedPositions, getSquareGridLayoutSize } from './arrange-boxes'
import { findScriptComposition } from './script-composition'
import { columnGap, DEFAULT_GROUP_LAYOUT_GAP, derivedModuleGap, rowGap, scriptBatchGroupEdgeGap } from './layout-gaps'

/** The kinds of a script's assets, in the order in which their grids stand below each other. */
export const SCRIPT_ASSET_GROUP_KINDS = WORLD_ASSET_KINDS

export type WindowIdsByAssetKind = Record<WorldAssetKind, string[]>

export interface NewWindows {
  windows: readonly CanvasWindow[]
  newWindowIds: readonly string[]
  /** Nodes of the same kind that stand already. */
  existingWindowIds: readonly string[]
}

/**
 * New shot videos continue the grid of the script's videos, which begins to the right of the script node: in the next place where
 * their group's frame covers nothing else. The script's own composition moves aside.
 */
export function arrangeNewScriptVideoWindows({
  windows,
  newWindowIds,
  existingWindowIds,
  scriptWindow,
  otherGroups = [],
}: NewWindows & { scriptWindow: CanvasWindow; otherGroups?: readonly CanvasBox[] }): readonly CanvasWindow[] {
  const own = new Set([...newWindowIds, ...existingWindowIds, findScriptComposition(windows, scriptWindow)?.id])
  const obstacles = [...windows.filter(({ id }) => !own.has(id)), ...otherGroups]
  const size = getSquareGridLayoutSize(pick(windows, newWindowIds), columnGap, rowGap)
  const block = getBoundsForItems(pick(windows, existingWindowIds))
  const places = block
    ? [
        { x: block.x, y: block.y + block.height + rowGap },
        { x: block.x + block.width + columnGap, y: block.y },
      ]
    : [{ x: scriptWindow.x + scriptWindow.width + columnGap, y: scriptWindow.y }]
  const place =
    places.find(({ x, y }) => isFree(getBoundsForItems([{ x, y, ...size }, ...(block ? [block] : [])])!, obstacles)) ??
    places.find(({ x, y }) => isFree({ x, y, ...size }, obstacles)) ??
    findRoomBelow(places[0]!, size, obstacles)
  return arrangeAt(windows, newWindowIds, place, { columnGap, rowGap })
}

/** Where a batch begins that stands to the right of its script node, or below it on the left with room for a group's frame. */
export function getScriptBatchLayoutOrigin({
  scriptWindow,
  items,
  side,
  mode = 'grid',
}: {
  scriptWindow: CanvasBox
  items: readonly CanvasSize[]
  side: 'left' | 'right'
  mode?: ArrangementMode
}): CanvasPosition {
  if (side === 'right') return { x: scriptWindow.x + scriptWindow.width + derivedModuleGap, y: scriptWindow.y }
  return {
    x: scriptWindow.x - derivedModuleGap - getLayoutWidth(items, mode),
    y: scriptWindow.y + scriptWindow.height + groupFramePadding + scriptBatchGroupEdgeGap,
  }
}

/** The nodes that show a script's assets. An asset without a node in the world is shown by the image made for it. */
export function getScriptAssetWindowIdsByKind({ characters, scenes, props }: GeneratedScript): WindowIdsByAssetKind {
  const ids = { character: new Set<string>(), scene: new Set<string>(), prop: new Set<string>() }
  for (const { kind, worldAssetWindowId, imageWindowId } of [...characters, ...scenes, ...props]) {
    const id = worldAssetWindowId || imageWindowId
    if (id) ids[kind]?.add(id)
  }
  return { character: [...ids.character], scene: [...ids.scene], prop: [...ids.prop] }
}

/** Lays new asset nodes out below and to the left of their script node, one grid for each kind. */
export function arrangeNewScriptAssetWindowsByKind({
  windows,
  windowIdsByKind,
  existingWindowIds,
  scriptWindow,
  otherGroups = [],
}: {
  windows: readonly CanvasWindow[]
  windowIdsByKind: WindowIdsByAssetKind
  /** Frames that nothing is laid into. Their last rows may have empty places. */
  otherGroups?: readonly CanvasBox[]
  existingWindowIds: Iterable<string>
  scriptWindow: CanvasBox
}): readonly CanvasWindow[] {
  const standing = new Set(existingWindowIds)
  let arranged = windows
  let nextY: number | undefined
  for (const kind of SCRIPT_ASSET_GROUP_KINDS) {
    const ids = windowIdsByKind[kind]
    const members = pick(arranged, ids)
    if (members.length === 0) continue
    const origin = getScriptBatchLayoutOrigin({ scriptWindow, items: members, side: 'left' })
    const added = members.map(({ id }) => id).filter((id) => !standing.has(id))
    if (added.length > 0) {
      const block = getBoundsForItems(members.filter(({ id }) => standing.has(id)))
      const obstacles = [...arranged.filter(({ id }) => standing.has(id) && !ids.includes(id)), ...otherGroups]
      const size = getSquareGridLayoutSize(pick(arranged, added), DEFAULT_GROUP_LAYOUT_GAP, DEFAULT_GROUP_LAYOUT_GAP)
      const place = block ? extendBlock(block, size, obstacles) : findRoomBelow({ x: origin.x, y: nextY ?? origin.y }, size, obstacles)
      arranged = arrangeAt(arranged, added, place, { columnGap: DEFAULT_GROUP_LAYOUT_GAP, rowGap: DEFAULT_GROUP_LAYOUT_GAP })
      for (const id of added) standing.add(id)
    }
    const { y, height } = getBoundsForItems(pick(arranged, ids))!
    nextY = Math.max(nextY ?? origin.y, y + height + groupFramePadding * 2 + scriptBatchGroupEdgeGap)
  }
  return arranged
}

/** A grid grows downwards, unless the next kind's grid or something else stands there: then to the left. */
function extendBlock(block: CanvasBox, size: CanvasSize, obstacles: readonly CanvasBox[]): CanvasPosition {
  const below = { x: block.x, y: block.y + block.height + DEFAULT_GROUP_LAYOUT_GAP }
  const left = { x: block.x - DEFAULT_GROUP_LAYOUT_GAP - size.width, y: block.y }
  return isFree({ ...below, ...size }, obstacles) || !isFree({ ...left, ...size }, obstacles) ? below : left
}

function findRoomBelow({ x, y }: CanvasPosition, size: CanvasSize, obstacles: readonly CanvasBox[]): CanvasPosition {
  for (const obstacle of obstacles.toSorted((first, second) => first.y - second.y)) {
    if (isFree({ x, y, ...size }, [obstacle])) continue
    y = obstacle.y + obstacle.height + groupFramePadding * 2 + scriptBatchGroupEdgeGap
  }
  return { x, y }
}

/** Whether the frame of a group around the nodes would touch nothing. */
function isFree(nodes: CanvasBox, obstacles: readonly CanvasBox[]): boolean {
  const frame = getBoundsForItems([nodes], groupFramePadding)!
  return !obstacles.some((obstacle) => rectsIntersect(frame, obstacle))
}

function arrangeAt(
  windows: readonly CanvasWindow[],
  windowIds: readonly string[],
  origin: CanvasPosition,
  gaps: { columnGap: number; rowGap: number },
): readonly CanvasWindow[] {
  const items = pick(windows, windowIds)
  if (items.length === 0) return windows
  const positions = getArrangedPositions({ items, mode: 'grid', origin, ...gaps })
  const byId = new Map(items.map(({ id }, index) => [id, positions[index]]))
  return windows.map((window) => (byId.has(window.id) ? { ...window, ...byId.get(window.id) } : window))
}

/** The nodes of the ids, each once; ids whose nodes are gone are left out. */
function pick(windows: readonly CanvasWindow[], ids: readonly string[]): CanvasWindow[] {
  const byId = indexWindows(windows)
  return [...new Set(ids)].flatMap((id) => byId.get(id) ?? [])
}

function getLayoutWidth(items: readonly CanvasSize[], mode: ArrangementMode): number {
  const widths = items.map((item) => item.width)
  if (mode === 'vertical') return Math.max(0, ...widths)
  if (mode === 'horizontal')
    return widths.reduce((sum, width) => sum + width, 0) + Math.max(0, widths.length - 1) * DEFAULT_GROUP_LAYOUT_GAP
  return getSquareGridLayoutSize(items, DEFAULT_GROUP_LAYOUT_GAP, DEFAULT_GROUP_LAYOUT_GAP).width
}

import { clamp } from '#schema/record-reading'
import { getBoundsForItems } from '#schema/canvas/canvas-bounds'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import type { CanvasPosition } from '#schema/canvas/layout/arrange-boxes'
import { groupAlignedWorkflowBlocks } from './aligned-workflows'
import { collectBy } from './collect-by'
import { getFixedObstacles, translateAwayFromFixedObstacles } from './fixed-obstacles'
import { createPileLayout, type LayoutItem } from './layout-block'
import {
  createLayoutUnits,
  type LayoutUnit,
  listUnitLinks,
  medianStage,
  resolveTargetWindowIds,
  SCRIPT_STAGE,
  type SmartLayoutScope,
} from './layout-units'
import { packLayoutBlocks } from './pack-blocks'
import { sortInReadingOrder } from './reading-order'
import { createWorkflowBlock } from './workflow-block'
import { createWorkflowComponents, type WorkflowComponent } from './workflow-components'

export interface SmartCanvasLayout {
  /** The given one when nothing moved. */
  document: CanvasDocument
  changed: boolean
  movedWindowIds: string[]
  movedGroupIds: string[]
}

/**
 * Arranges the canvas or a selection so that productions read from left to right and everything else is gathered by kind.
 * Of a selection only nodes in no group move, and they keep clear of the rest.
 */
export function createSmartCanvasLayout(
  document: CanvasDocument,
  scope: SmartLayoutScope,
  { targetAspectRatio = 16 / 9 }: { targetAspectRatio?: number } = {},
): SmartCanvasLayout {
  const targets = resolveTargetWindowIds(document, scope)
  const units = createLayoutUnits(document, targets, scope.kind === 'canvas')
  if (units.length < 2) return { document, changed: false, movedWindowIds: [], movedGroupIds: [] }
  const workflows = createWorkflowComponents(units, listUnitLinks(units, document.connections))
  const positions = positionLayout(units, workflows, clamp(targetAspectRatio, 1.2, 2.4))
  const obstacles = scope.kind === 'selection' ? getFixedObstacles(document, targets) : []
  return moveUnits(document, translateAwayFromFixedObstacles(positions, obstacles))
}

/** Everything stays in the corner where it began. */
function positionLayout(units: readonly LayoutUnit[], workflows: readonly WorkflowComponent[], targetAspectRatio: number): LayoutItem[] {
  const inWorkflow = new Set(workflows.flatMap((workflow) => workflow.units))
  const loose = units.filter((unit) => !inWorkflow.has(unit))
  const piles = [...collectBy(loose, ({ category }) => category).values()].map((pile) => sortInReadingOrder(pile, (unit) => unit))
  const stageOf = (pile: readonly LayoutUnit[]) => medianStage(pile.map(({ stage }) => stage))
  const orderedPiles = sortInReadingOrder(piles, (pile) => getBoundsForItems(pile)!).sort(
    (first, second) => stageOf(first) - stageOf(second),
  )
  const blocks = [
    ...groupAlignedWorkflowBlocks(workflows.toSorted(compareWorkflowLayoutPriority).map(createWorkflowBlock)),
    ...orderedPiles.map(createPileLayout),
  ]
  return packLayoutBlocks(blocks, getBoundsForItems(units)!, targetAspectRatio)
}

/** Scripts come first, then what is large. Equals stay in reading order. */
function compareWorkflowLayoutPriority({ units: first }: WorkflowComponent, { units: second }: WorkflowComponent): number {
  const isScripted = (units: readonly LayoutUnit[]) => units.some(({ stage }) => stage === SCRIPT_STAGE)
  const area = (units: readonly LayoutUnit[]) => units.reduce((sum, { width, height }) => sum + width * height, 0)
  if (isScripted(first) || isScripted(second)) return Number(isScripted(second)) - Number(isScripted(first))
  return second.length - first.length || area(second) - area(first)
}

function moveUnits(document: CanvasDocument, items: readonly LayoutItem[]): SmartCanvasLayout {
  const now = new Date().toISOString()
  const moves = new Map<string, CanvasPosition>()
  const movedGroups = new Set<string>()
  for (const { unit, x, y } of items) {
    const move = { x: x - unit.x, y: y - unit.y }
    if (isNegligible(move)) continue
    if (unit.groupId !== undefined) movedGroups.add(unit.groupId)
    for (const id of unit.windowIds) moves.set(id, move)
  }
  const groupPositions = new Map(items.flatMap(({ unit, x, y }) => (unit.groupId === undefined ? [] : [[unit.groupId, { x, y }]])))
  const windows = document.windows.map((window) => {
    const move = moves.get(window.id)
    return move ? { ...window, x: window.x + move.x, y: window.y + move.y } : window
  })
  const groups = document.groups.map((group) =>
    movedGroups.has(group.id) ? { ...group, ...groupPositions.get(group.id), updatedAt: now } : group,
  )
  const changed = moves.size > 0
  return {
    document: changed ? { ...document, windows, groups } : document,
    changed,
    movedWindowIds: document.windows.map(({ id }) => id).filter((id) => moves.has(id)),
    movedGroupIds: document.groups.map(({ id }) => id).filter((id) => movedGroups.has(id)),
  }
}

/** World units that nobody sees. */
function isNegligible({ x, y }: CanvasPosition): boolean {
  return Math.abs(x) < 0.5 && Math.abs(y) < 0.5
}

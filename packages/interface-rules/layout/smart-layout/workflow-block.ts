/*
 * Turns one production into a block of positioned items whose top left corner lies at 0,0. Units
 * that are not references are grouped into columns, reordered and placed first, because the
 * references take their position from the finished items. A final shift brings everything back to
 * the origin, since references may land at negative x.
 */
import { getBoundsForItems } from '#schema/canvas/canvas-bounds'
import { collectBy } from './collect-by'
import { minimizeComponentEdgeCrossings, type WorkflowColumns } from './edge-crossings'
import { createGridLayout, createStackLayout, type LayoutBlock, type LayoutItem, moveItems, toBox } from './layout-block'
import { isReferenceUnit, type LayoutUnit, SCRIPT_STAGE } from './layout-units'
import { sortInReadingOrder } from './reading-order'
import { ITEM_GAP, STAGE_GAP } from './smart-layout-gaps'
import type { WorkflowComponent } from './workflow-components'

/** The production from left to right, column by column, with what it refers to below and to the left of its script. */
export function createWorkflowBlock({ units, columnByUnitId, alignmentGroupId, neighborsByUnitId }: WorkflowComponent): LayoutBlock {
  // At least one unit must remain here, as placeReferences anchors to an item of this list.
  const pipeline = units.filter((unit) => !isReferenceUnit(unit))
  // A unit without a resolved column falls back to its stage. The sort fixes the order in which
  // the Map is walked, which placeColumns takes as left to right; column numbers without units
  // leave no gap.
  const columns: WorkflowColumns = new Map(
    [...collectBy(pipeline, (unit) => columnByUnitId.get(unit.id) ?? unit.stage)]
      .sort(([first], [second]) => first - second)
      .map(([column, members]) => [column, sortInReadingOrder(members, (unit) => unit)]),
  )
  // Reorders the members inside the Map itself, so it has to run before placeColumns reads them.
  minimizeComponentEdgeCrossings(columns, neighborsByUnitId)
  const items = placeColumns(columns)
  const references = units.filter(isReferenceUnit)
  if (references.length > 0) items.push(...placeReferences(references, items))
  return { ...normalizeLayoutBlock(items), alignmentGroupId }
}

function placeColumns(columns: WorkflowColumns): LayoutItem[] {
  const stacks = [...columns.values()].map(createStageColumnLayout)
  const height = Math.max(...stacks.map((stack) => stack.height))
  let x = 0
  return stacks.flatMap((stack) => {
    // Centres each column on the tallest: with heights of 600 and 200, the shorter one starts at y
    // 200.
    const items = moveItems(stack.items, x, (height - stack.height) / 2)
    x += stack.width + STAGE_GAP
    return items
  })
}

/** One below the other. The pictures of a long script would make a tower, so they stand in several rows and columns. */
function createStageColumnLayout(units: readonly LayoutUnit[]): LayoutBlock {
  if (units.length <= MAX_STACKED_UNITS) return createStackLayout(units, 'left')
  return createGridLayout(units, Math.ceil(units.length / MAX_STACKED_UNITS))
}

/**
 * Seven to twelve units pass 2 to the grid, thirteen pass 3.
 */
const MAX_STACKED_UNITS = 6

/** Beside the script, but below whatever else of the production stands there. */
function placeReferences(units: readonly LayoutUnit[], pipeline: readonly LayoutItem[]): LayoutItem[] {
  const lane = createReferenceLaneLayout(units)
  const anchor = pipeline.find(({ unit }) => unit.stage === SCRIPT_STAGE) ?? pipeline[0]!
  const x = anchor.x - STAGE_GAP - lane.width
  // Strict comparisons, so an item that only touches the lane's edge is not in its way.
  const above = pipeline.filter((item) => item.x < x + lane.width && x < item.x + item.unit.width)
  // An anchor of height 200 puts the lane 130 below its top; one of height 400 would give 260 and
  // is held at 200. Any item in the way pushes it further down.
  const y = Math.max(anchor.y + Math.min(200, anchor.unit.height * 0.65), ...above.map((item) => item.y + item.unit.height + ITEM_GAP))
  return moveItems(lane.items, x, y)
}

function createReferenceLaneLayout(units: readonly LayoutUnit[]): LayoutBlock {
  const groups = createStackLayout(
    units.filter(({ groupId }) => groupId !== undefined),
    'right',
  )
  const loose = units.filter(({ groupId }) => groupId === undefined)
  // Returning early when one side is empty keeps a stray ITEM_GAP out of the width.
  if (loose.length === 0) return groups
  const grid = createGridLayout(loose, Math.ceil(Math.sqrt(loose.length)))
  if (groups.items.length === 0) return grid
  return {
    items: [...grid.items, ...moveItems(groups.items, grid.width + ITEM_GAP, 0)],
    width: grid.width + ITEM_GAP + groups.width,
    height: Math.max(grid.height, groups.height),
  }
}

function normalizeLayoutBlock(items: readonly LayoutItem[]): LayoutBlock {
  const { x, y, width, height } = getBoundsForItems(items.map(toBox))!
  const moved = moveItems(items, -x, -y)
  // The anchor is undefined when the production has no unit of the script stage.
  return { items: moved, width, height, scriptAnchorX: moved.find(({ unit }) => unit.stage === SCRIPT_STAGE)?.x }
}

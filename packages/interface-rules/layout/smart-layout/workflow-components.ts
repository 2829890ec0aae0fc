/*
 * Splits linked units into productions with disjoint sets, in two passes. Ownership and peer rules
 * join units first, and the sets that qualify become workflows; leftover units linked to a
 * workflow are then attached to it. Members are collected again after that, and columns and
 * neighbours are worked out from the enlarged sets. The root id of a workflow identifies it
 * throughout.
 */
import { type CanvasBox, getBoundsForItems } from '#schema/canvas/canvas-bounds'
import { collectBy } from './collect-by'
import { DisjointSets } from './disjoint-sets'
import { isMediaUnit, type LayoutUnit, REFERENCE_STAGE, SCRIPT_STAGE, type UnitLink } from './layout-units'
import { sortInReadingOrder } from './reading-order'
import { resolveSharedReferenceAlignmentGroups } from './shared-references'
import { resolveWorkflowColumns } from './workflow-columns'

/** Units that belong to one production. */
export interface WorkflowComponent {
  id: string
  units: LayoutUnit[]
  columnByUnitId: ReadonlyMap<string, number>
  /** Productions that share references stand together. */
  alignmentGroupId?: string
  /** The units of the same production that each unit is connected to. */
  neighborsByUnitId: ReadonlyMap<string, ReadonlySet<string>>
}

/** For every unit how many connections it has with each of its neighbours. */
type LinkCounts = ReadonlyMap<string, ReadonlyMap<string, number>>

/** What more nodes refer to than this belongs to no single one of them. */
const MAX_OWNED_TARGETS = 3
/**
 * Counts all outgoing links of the unit, not just those to its own stage.
 */
const MAX_PEER_TARGETS = 2

/** In reading order. Units in none of them are loose. */
export function createWorkflowComponents(units: readonly LayoutUnit[], links: readonly UnitLink[]): WorkflowComponent[] {
  const counts = countLinks(links)
  const sets = joinUnits(links)
  const workflows = [...collectSets(units, sets)].filter(([, members]) => isWorkflowComponent(members, counts))
  // Has to run before attachToWorkflows, which changes the sets that are read here.
  const alignmentGroups = resolveSharedReferenceAlignmentGroups(new Map(workflows), sets, links)
  // The bounds are taken once, so distances are measured to the workflow as it was before anything
  // was attached.
  attachToWorkflows(units, sets, counts, new Map(workflows.map(([root, members]) => [root, getBoundsForItems(members)!])))

  // Looking up members by the earlier roots relies on each workflow keeping its root while units
  // are attached.
  const complete = collectSets(units, sets)
  // Grouped by the source alone, so a link may end in another set; resolveWorkflowColumns leaves
  // those out.
  const linksByRoot = collectBy(links, (link) => sets.find(link.from.id))
  const components = workflows.map(([root]): WorkflowComponent => {
    const members = complete.get(root)!
    const ids = new Set(members.map((unit) => unit.id))
    return {
      id: root,
      units: members,
      columnByUnitId: resolveWorkflowColumns(members, linksByRoot.get(root) ?? []),
      alignmentGroupId: alignmentGroups.get(root),
      neighborsByUnitId: new Map(
        members.map(({ id }) => [id, new Set([...(counts.get(id)?.keys() ?? [])].filter((other) => ids.has(other)))]),
      ),
    }
  })
  return sortInReadingOrder(components, (component) => getBoundsForItems(component.units)!)
}

/** Whether connected units are a production, and not just some nodes beside each other. */
function isWorkflowComponent(units: readonly LayoutUnit[], neighbors: ReadonlyMap<string, { readonly size: number }>): boolean {
  if (units.some(({ stage }) => stage === SCRIPT_STAGE)) return true
  // A single unit is a production only if it belongs to the script stage, which was accepted
  // above.
  if (units.length < 2) return false
  return units.every(isMediaUnit) || units.some(({ id, stage }) => [0, 3, 4].includes(stage) && neighbors.has(id))
}

function countLinks(links: readonly UnitLink[]): LinkCounts {
  const counts = new Map<string, Map<string, number>>()
  // Called for both ends of a link, so two links between A and B weigh 2 from either side,
  // whatever their direction.
  const count = (id: string, neighborId: string) => {
    const neighbors = counts.get(id) ?? new Map<string, number>()
    counts.set(id, neighbors.set(neighborId, (neighbors.get(neighborId) ?? 0) + 1))
  }
  for (const { from, to } of links) {
    count(from.id, to.id)
    count(to.id, from.id)
  }
  return counts
}

function joinUnits(links: readonly UnitLink[]): DisjointSets {
  const sets = new DisjointSets()
  const targets = new Map<string, number>()
  // The totals must be complete before the first join, and repeated links to one target count each
  // time.
  for (const { from } of links) targets.set(from.id, (targets.get(from.id) ?? 0) + 1)
  for (const { from, to } of links) {
    const targetCount = targets.get(from.id)!
    // A reference with three links joins all its later-stage targets; with four it joins none of
    // them here, and can only be attached to one workflow afterwards.
    const isOwned = from.stage < to.stage && !(from.stage === REFERENCE_STAGE && targetCount > MAX_OWNED_TARGETS)
    const isPeer = from.stage === to.stage && targetCount <= MAX_PEER_TARGETS
    if (isOwned || isPeer || (isMediaUnit(from) && isMediaUnit(to))) sets.join(from.id, to.id)
  }
  return sets
}

function collectSets(units: readonly LayoutUnit[], sets: DisjointSets): Map<string, LayoutUnit[]> {
  return collectBy(units, (unit) => sets.find(unit.id))
}

/** What is connected to a production joins it, and brings what it is connected to. */
function attachToWorkflows(
  units: readonly LayoutUnit[],
  sets: DisjointSets,
  counts: LinkCounts,
  boundsByWorkflow: ReadonlyMap<string, CanvasBox>,
): void {
  // Repeats until a round attaches nothing, because a unit attached late can connect one that was
  // passed earlier in the same round. Each join moves at least one unit into a workflow, so the
  // loop ends.
  for (let attached = true; attached; ) {
    attached = false
    for (const unit of units) {
      if (boundsByWorkflow.has(sets.find(unit.id))) continue
      const weights = new Map<string, number>()
      for (const [neighborId, count] of counts.get(unit.id) ?? []) {
        const root = sets.find(neighborId)
        // Links to several members of the same workflow add up.
        if (boundsByWorkflow.has(root)) weights.set(root, (weights.get(root) ?? 0) + count)
      }
      const distance = (root: string) => getDistance(unit, boundsByWorkflow.get(root)!)
      // Two links to a far workflow beat one link to a near one. Distance only settles equal
      // weights, and the root id settles equal distances, so the result does not depend on the
      // order of the links.
      const [nearest] = [...weights].sort(
        ([first, firstWeight], [second, secondWeight]) =>
          secondWeight - firstWeight || distance(first) - distance(second) || (first < second ? -1 : 1),
      )
      if (!nearest) continue
      // Joins the whole set of the unit, including members that have no link to the workflow
      // themselves.
      sets.join(nearest[0], unit.id)
      attached = true
    }
  }
}

/** The length of the gap between two boxes. */
function getDistance(first: CanvasBox, second: CanvasBox): number {
  // Zero where the boxes overlap on that axis. Gaps of 30 across and 40 down give a distance of
  // 50.
  const x = Math.max(0, second.x - first.x - first.width, first.x - second.x - second.width)
  const y = Math.max(0, second.y - first.y - first.height, first.y - second.y - second.height)
  return Math.hypot(x, y)
}

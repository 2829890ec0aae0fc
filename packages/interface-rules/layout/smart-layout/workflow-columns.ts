/*
 * Numbers the columns by walking the links from the units that nothing leads to. The links are
 * first reduced to a set without cycles, which the walk depends on: units in a circle would never
 * run out of open sources and would be passed over.
 */
import { isMediaUnit, type LayoutUnit, type UnitLink } from './layout-units'

/** The column of each unit of a production: never before its stage, and to the right of everything that leads to it. */
export function resolveWorkflowColumns(units: readonly LayoutUnit[], links: readonly UnitLink[]): Map<string, number> {
  const successors = linkWithoutCycles(units, links)
  const columns = new Map(units.map(({ id, stage }) => [id, stage]))
  // How many sources of each unit have not been walked yet.
  const openSources = new Map(units.map(({ id }) => [id, 0]))
  for (const targets of successors.values()) for (const id of targets) openSources.set(id, openSources.get(id)! + 1)
  const ready = units.map(({ id }) => id).filter((id) => openSources.get(id) === 0)
  // The list grows while it is walked. A unit is added only after its last source, so its column
  // is final when it is passed on: a chain with stages 1, 2, 2 gets columns 1, 2, 3.
  for (const id of ready) {
    for (const target of successors.get(id)!) {
      columns.set(target, Math.max(columns.get(target)!, columns.get(id)! + 1))
      const open = openSources.get(target)! - 1
      openSources.set(target, open)
      if (open === 0) ready.push(target)
    }
  }
  return columns
}

/**
 * True also when both ids are the same, which makes linkWithoutCycles drop a link from a unit to
 * itself.
 */
function hasDirectedPath(successors: ReadonlyMap<string, Iterable<string>>, startId: string, targetId: string): boolean {
  const seen = new Set([startId])
  const stack = [startId]
  for (let id = stack.pop(); id !== undefined; id = stack.pop()) {
    if (id === targetId) return true
    for (const next of successors.get(id) ?? []) {
      if (seen.has(next)) continue
      seen.add(next)
      stack.push(next)
    }
  }
  return false
}

function compareByPosition(first: LayoutUnit, second: LayoutUnit): number {
  return first.y - second.y || first.x - second.x
}

/** Of connections that go round in a circle, the last one in reading order is left out. */
function linkWithoutCycles(units: readonly LayoutUnit[], links: readonly UnitLink[]): Map<string, Set<string>> {
  const successors = new Map(units.map(({ id }) => [id, new Set<string>()]))
  // Links that leave the given units or lead back to an earlier stage are dropped, except that
  // media units may link in either direction.
  const forward = links
    .filter(({ from, to }) => successors.has(from.id) && successors.has(to.id))
    .filter(({ from, to }) => from.stage <= to.stage || (isMediaUnit(from) && isMediaUnit(to)))
    .sort((first, second) => compareByPosition(first.from, second.from) || compareByPosition(first.to, second.to))
  // The sort decides which link survives: if A stands above B and each links to the other, A to B
  // is added first and B to A is then refused.
  for (const { from, to } of forward) {
    const targets = successors.get(from.id)!
    if (!targets.has(to.id) && !hasDirectedPath(successors, to.id, from.id)) targets.add(to.id)
  }
  return successors
}

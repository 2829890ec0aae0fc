import type { LayoutUnit } from './layout-units'
import type { WorkflowComponent } from './workflow-components'

/** The units of each column from top to bottom, by column number. */
export type WorkflowColumns = Map<number, LayoutUnit[]>

interface Place {
  column: number
  row: number
  /** The row before the first sweep. */
  readonly order: number
}

type Neighbors = WorkflowComponent['neighborsByUnitId']

/** Sweeps over the columns to and fro, and brings the units of each one level with those that they are connected to. */
export function minimizeComponentEdgeCrossings(columns: WorkflowColumns, neighbors: Neighbors): void {
  const numbers = [...columns.keys()].sort((first, second) => first - second)
  const places = new Map<string, Place>()
  for (const [column, units] of columns) {
    for (const [row, { id }] of units.entries()) places.set(id, { column, row, order: row })
  }
  for (let pass = 0; pass < 3; pass += 1) {
    for (const number of numbers) reorderColumnByNeighborBarycenter(columns.get(number)!, places, neighbors, (column) => column < number)
    for (const number of numbers.toReversed()) {
      reorderColumnByNeighborBarycenter(columns.get(number)!, places, neighbors, (column) => column > number)
    }
  }
}

/** Units without neighbours on that side go last. */
function reorderColumnByNeighborBarycenter(
  units: LayoutUnit[],
  places: ReadonlyMap<string, Place>,
  neighbors: Neighbors,
  isOnSide: (column: number) => boolean,
): void {
  if (units.length < 2) return
  const scored = units.map((unit) => {
    const besides = [...(neighbors.get(unit.id) ?? [])].flatMap((id) => places.get(id) ?? []).filter(({ column }) => isOnSide(column))
    const score = besides.length > 0 ? besides.reduce((sum, { row }) => sum + row, 0) / besides.length : Infinity
    return { unit, place: places.get(unit.id)!, score }
  })
  scored.sort((first, second) => (first.score === second.score ? first.place.order - second.place.order : first.score - second.score))
  for (const [row, { unit, place }] of scored.entries()) {
    units[row] = unit
    place.row = row
  }
}

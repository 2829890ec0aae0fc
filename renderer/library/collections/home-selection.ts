import type { LocalProject } from '#schema/records/project'
import type { WorldSummary } from '#schema/records/world'

/** Projects and worlds can be selected together, so that an id also tells which of them it is of. */
export const projectSelectionId = ({ id }: Pick<LocalProject, 'id'>) => `project:${id}`
export const worldSelectionId = ({ id }: Pick<WorldSummary, 'id'>) => `world:${id}`

/** The set without ids that are no longer there; the very same set when all are. */
export function retainSelections(selectedIds: ReadonlySet<string>, available: readonly string[]): ReadonlySet<string> {
  if (selectedIds.size === 0) return selectedIds
  const there = new Set(available)
  const kept = [...selectedIds].filter((id) => there.has(id))
  return kept.length === selectedIds.size ? selectedIds : new Set(kept)
}

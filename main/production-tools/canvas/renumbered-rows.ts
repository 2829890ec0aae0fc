import type { GeneratedScript } from '#schema/production/generated-script'
import { expandGeneratedScriptGenerationUnit } from '#schema/production/shots/editorial-shots'
import type { LocalStore } from '../../store'
import type { RowEdits } from './shot-rows'

/** By shot: the last change that gave rows other numbers, and their order since then. */
const renumberedByStore = new WeakMap<LocalStore['repositories'], Map<string, { change: string; order: string }>>()

export const isRenumbering = (edits: RowEdits) => Object.values(edits).some((edit) => edit === null || edit.number !== undefined)
const listRows = ({ shots }: GeneratedScript) => shots.flatMap(expandGeneratedScriptGenerationUnit)
const tellOrder = (script: GeneratedScript) =>
  listRows(script)
    .map(({ id }) => id)
    .join()

export function noteRenumbered({ repositories }: LocalStore, shotId: string, edits: RowEdits, script: GeneratedScript): void {
  if (!isRenumbering(edits)) return
  const renumbered = renumberedByStore.get(repositories) ?? new Map<string, { change: string; order: string }>()
  renumberedByStore.set(repositories, renumbered.set(shotId, { change: JSON.stringify(edits), order: tellOrder(script) }))
}

/** Whoever has lost the answer to a change makes it again, and by then its numbers are those of other rows. Asked once more, these are meant. */
export function refuseRepeated({ repositories }: LocalStore, shotId: string, edits: RowEdits, script: GeneratedScript): void {
  const renumbered = renumberedByStore.get(repositories)
  const { change, order } = renumbered?.get(shotId) ?? {}
  if (!isRenumbering(edits) || change !== JSON.stringify(edits) || order !== tellOrder(script)) return
  renumbered?.delete(shotId)
  const rows = listRows(script)
  const present = Object.keys(edits).map((number) => `${number}: ${rows[Number(number) - 1]?.visualDescription ?? ''}`)
  throw new Error(
    `This was done already, and nothing is changed now. By now the rows have other numbers:\n${present.join('\n')}\nOnly if these are meant, make the same call again.`,
  )
}

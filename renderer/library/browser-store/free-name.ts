import { createDuplicateNameErrorMessage, findDuplicateName, type NamedEntityKind, trimEntityName } from '#schema/entity-names'

const TITLES = { world: 'World', world_asset: 'World asset', project: 'Project' }

/** The name as it is stored, provided that no other of the items has it. */
export function requireFreeName(
  kind: NamedEntityKind,
  items: readonly { id: string; name: string }[],
  name: string,
  excludedId?: string,
): string {
  const trimmed = trimEntityName(name)
  if (trimmed === '') throw new Error(`${TITLES[kind]} name must be a non-empty string.`)
  if (findDuplicateName(items, trimmed, excludedId)) throw new Error(createDuplicateNameErrorMessage(kind, trimmed))
  return trimmed
}

export type NamedEntityKind = 'world' | 'world_asset' | 'project'

const KIND_LABELS: Record<NamedEntityKind, string> = { world: 'world', world_asset: 'world asset', project: 'project' }
const DUPLICATE_NAME = /\[DUPLICATE_NAME\] An? (?:world|world asset|project) named "/

/** Stored names have no surrounding blanks and single blanks inside; an empty result counts as no name. */
export function trimEntityName(name: unknown): string {
  return typeof name === 'string' ? name.trim().replace(/\s+/gu, ' ') : ''
}

/** Far more than any title, and little enough for lists, menus and logs. */
const MAX_ENTITY_NAME_LENGTH = 1000

export function isEntityName(name: unknown): boolean {
  const { length } = trimEntityName(name)
  return length > 0 && length <= MAX_ENTITY_NAME_LENGTH
}

/** The name as it is stored. */
export function requireEntityName(kind: NamedEntityKind, name: unknown): string {
  const trimmed = trimEntityName(name)
  if (isEntityName(trimmed)) return trimmed
  const label = KIND_LABELS[kind].replace(/^./, (letter) => letter.toUpperCase())
  throw new Error(`${label} name must ${trimmed ? `have at most ${MAX_ENTITY_NAME_LENGTH} characters` : 'be a non-empty string'}.`)
}

/** Names with the same key look the same to a reader: width forms and letter case don't tell them apart. */
export function normalizeNameKey(name: string): string {
  return trimEntityName(name).normalize('NFKC').toLowerCase()
}

export function findDuplicateName<T extends { id: string; name: string }>(
  items: readonly T[],
  name: string,
  excludedId?: string,
): T | undefined {
  const key = normalizeNameKey(name)
  return items.find((item) => item.id !== excludedId && normalizeNameKey(item.name) === key)
}

const FORM_NAME = /^(?<person>.+?)\s*(?:[·・•]\s*(?<form>[^·・•]+)|[(（](?<note>[^()（）]+)[)）])$/u

/** "Della·cropped curls" and "Della (cropped curls)" in their parts. */
export function splitFormName(name: string): { person: string; form: string } | undefined {
  const { person = '', form, note } = FORM_NAME.exec(name.trim())?.groups ?? {}
  return person ? { person, form: (form ?? note ?? '').trim() } : undefined
}

export function createDuplicateNameErrorMessage(kind: NamedEntityKind, name: string): string {
  return `[DUPLICATE_NAME] A ${KIND_LABELS[kind]} named "${trimEntityName(name)}" already exists.`
}

export function isDuplicateNameError(error: unknown): boolean {
  return DUPLICATE_NAME.test(error instanceof Error ? error.message : String(error))
}

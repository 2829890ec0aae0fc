/*
 * Turns the stored selection and the catalog into a flat list of entries, narrows that list for
 * display, and works out the next selection when an entry is toggled. Entries are derived data:
 * selected is computed from the value each time, so after a change the list must be built again.
 * Nothing here alters its input.
 */
import {
  ASSISTANT_SKILL_DEFINITIONS,
  type AssistantDirectorStyle,
  type AssistantSkillCatalog,
  type AssistantSkillCategory,
  type AssistantSkillModule,
  type AssistantSkillSelection,
} from '#schema/records/assistant-skills'
import { matchesSearch } from '../../foundation/matches-search'
import type { Translate } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'

/**
 * The kind settles the type of id, so a check of kind is enough for toggleAssistantSkill to put
 * the id into style or modules.
 */
export type AssistantSkillEntry = { selected: boolean } & (
  | { id: 'tovan-studio'; kind: 'base'; category: 'base' }
  | { id: AssistantDirectorStyle; kind: 'style'; category: 'style' }
  | { id: AssistantSkillModule; kind: 'module'; category: AssistantSkillCategory }
)

export type SkillId = AssistantSkillEntry['id']

/** What all controls of the selection take. */
export interface SkillSelectionProps {
  value: AssistantSkillSelection
  locked: boolean
  onChange: (value: AssistantSkillSelection) => void
}

/**
 * 'recommended', 'all' and 'selected' have rules of their own in filterAssistantSkills; the other
 * words are compared with the category and must be spelled like it. The base skill has no filter
 * for its category.
 */
export const SKILL_LIBRARY_FILTERS = ['recommended', 'all', 'style', 'story', 'direction', 'production', 'review', 'selected'] as const
export type SkillFilter = (typeof SKILL_LIBRARY_FILTERS)[number]

/**
 * The order here is the order on screen.
 */
const RECOMMENDED: readonly SkillId[] = [
  'tovan-studio',
  'whole-film',
  'monumental-suspense',
  'urban-subjective-memory',
  'cinematography',
  'prompt-compiler',
]

/**
 * Without a catalog the list holds just the base skill. A chosen id that the catalog lacks gets no
 * entry, though it stays in the value.
 */
export function assistantSkillEntries(
  value: AssistantSkillSelection,
  catalog?: Pick<AssistantSkillCatalog, 'styles' | 'modules'>,
): AssistantSkillEntry[] {
  const { styles = [], modules = [] } = catalog ?? {}
  return [
    { id: 'tovan-studio', kind: 'base', category: 'base', selected: true },
    ...styles.map((id) => ({ id, kind: 'style', category: 'style', selected: id === value.style }) as const),
    ...modules.map(
      (id) => ({ id, kind: 'module', category: ASSISTANT_SKILL_DEFINITIONS[id].category, selected: value.modules.includes(id) }) as const,
    ),
  ]
}

/** A search goes through all entries, whatever the filter. */
export function filterAssistantSkills(
  entries: readonly AssistantSkillEntry[],
  filter: SkillFilter,
  query: string,
  t: Translate,
): AssistantSkillEntry[] {
  // A query of nothing but spaces counts as no search, so the filter applies again.
  if (query.trim()) {
    const isFound = matchesSearch(query)
    return entries.filter(({ id, category }) =>
      isFound(
        [id, skillName(id, t), t(`assistantRuntime.skills.${id}Hint`), t(`assistantRuntime.skills.categories.${category}`)].join(' '),
      ),
    )
  }
  // Going through RECOMMENDED first gives its order instead of that of the entries. An id without
  // an entry adds an empty list and so drops out.
  if (filter === 'recommended') return RECOMMENDED.flatMap((id) => entries.filter((entry) => entry.id === id))
  return entries.filter(({ category, selected }) => filter === 'all' || (filter === 'selected' ? selected : category === filter))
}

/**
 * The entry must be made from this same value. With an outdated one, selected could be false for a
 * module that is already in, and the id would be added twice.
 */
export function toggleAssistantSkill(value: AssistantSkillSelection, { id, kind, selected }: AssistantSkillEntry): AssistantSkillSelection {
  if (kind === 'base') return value
  // Switching styles keeps the intensity, so 'expressive' stays 'expressive'. Removing the style
  // leaves out the key and goes back to 'balanced', where the next style then starts.
  if (kind === 'style') return selected ? { modules: value.modules, intensity: 'balanced' } : { ...value, style: id }
  return { ...value, modules: selected ? value.modules.filter((module) => module !== id) : [...value.modules, id] }
}

export const skillName = (id: SkillId, t: Translate) => t(`assistantRuntime.skills.${id}`)

/** A text that names the skill. */
export const aboutSkill = (key: 'add' | 'remove' | 'coverAlt', id: SkillId, t: Translate) =>
  interpolateMessage(t(`assistantRuntime.skills.${key}`), { name: skillName(id, t) })

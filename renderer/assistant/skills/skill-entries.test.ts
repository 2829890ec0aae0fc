/*
 * Checks how toggling changes a selection and which entries a filter or a search lets through.
 * Both tests share one selection and the entries made from it, which works because toggling
 * returns new objects and leaves CHOSEN alone.
 */
import { expect, test } from 'vitest'
import { ASSISTANT_DIRECTOR_STYLES, ASSISTANT_SKILL_MODULES, type AssistantSkillSelection } from '#schema/records/assistant-skills'
import { assistantSkillEntries, filterAssistantSkills, toggleAssistantSkill } from './skill-entries'

const CHOSEN: AssistantSkillSelection = { modules: ['take-review'], style: 'monumental-suspense', intensity: 'expressive' }
const entries = assistantSkillEntries(CHOSEN, { modules: ASSISTANT_SKILL_MODULES, styles: [...ASSISTANT_DIRECTOR_STYLES] })
/**
 * The entry has to exist: an unknown id would hand over undefined, and toggling would throw while
 * taking it apart.
 */
const toggle = (id: string) => toggleAssistantSkill(CHOSEN, entries.find((entry) => entry.id === id)!)

test('another style keeps the intensity, and no style has none', () => {
  expect(toggle('urban-subjective-memory')).toEqual({ ...CHOSEN, style: 'urban-subjective-memory' })
  // The strict comparison matters here: style has to be missing altogether, since toEqual would
  // also accept a style that is undefined.
  expect(toggle('monumental-suspense')).toStrictEqual({ modules: ['take-review'], intensity: 'balanced' })
})

// The expected ids stand in entry order: base, styles, modules. The last row finds a skill despite
// capitals and outer spaces, with a translator that merely returns its keys.
test.each([
  ['selected', '', ['tovan-studio', 'monumental-suspense', 'take-review']],
  ['story', '', ['world-development', 'whole-film', 'shot-intent']],
  ['story', ' CINEMA ', ['cinematography']],
] as const)('the filter %s with the search "%s"', (filter, query, ids) => {
  expect(filterAssistantSkills(entries, filter, query, (key) => key).map(({ id }) => id)).toEqual(ids)
})

/*
 * Checks the finished instruction text and the list of preloaded documents for several selections,
 * using a guide from the test helper. The tests look for headings, paths and telling words instead
 * of comparing whole texts, so other wording in the guide may change freely.
 */
import { expect, test } from 'vitest'
import { ASSISTANT_DIRECTOR_STYLES, ASSISTANT_SKILL_MODULES } from '#schema/records/assistant-skills'
import { openTestGuide } from '../../production-guide/test-guide'
import { AssistantSkills } from './assistant-skills'

test.each(ASSISTANT_DIRECTOR_STYLES)('%s is given its own pack and no other, and as many guides as fit', async (style) => {
  // Selects all modules, so that some have to stay out: one is expected preloaded below, another
  // only named for reading.
  const selection = { modules: ASSISTANT_SKILL_MODULES.toReversed(), style, intensity: 'expressive' }
  const { instructions, preloaded } = await new AssistantSkills(openTestGuide()).resolve(selection)
  // A pack shows by its heading, the style id followed by @.
  expect(ASSISTANT_DIRECTOR_STYLES.filter((id) => instructions.includes(`## \`${id}@`))).toEqual([style])
  expect(instructions).toContain('Preloaded modules/world-development/SKILL.md')
  expect(instructions).toContain('Read modules/safety-rights/SKILL.md')
  const guides = preloaded.filter(({ path }) => path.startsWith('modules/'))
  // Only module guides count towards this limit, not the documents that are always preloaded.
  expect(Buffer.byteLength(guides.map(({ text }) => text).join(''))).toBeLessThanOrEqual(8192)
})

test('the assistant is not told how to connect, nor to ask before each order', async () => {
  const { instructions } = await new AssistantSkills(openTestGuide()).resolve(undefined)
  // The third title must survive, which shows that cutting the first two doesn't take the sections
  // after them.
  const sections = ['Connection', 'Spend gates', 'Tool invariants'].filter((title) => instructions.includes(`## ${title}`))
  expect(sections).toEqual(['Tool invariants'])
})

test('how a film is made from nothing is told where there is none', async () => {
  const skills = new AssistantSkills(openTestGuide())
  // Without a film first, then with one; the rows below follow that order.
  const told = await Promise.all([false, true].map((hasFilm) => skills.resolve(undefined, undefined, { hasFilm })))
  expect(told.map(({ instructions }) => ['upsert_episode', 'the same coat'].map((words) => instructions.includes(words)))).toEqual([
    [true, true],
    [false, true],
  ])
})

test('a conversation is not continued on another guide than it began with', async () => {
  const skills = new AssistantSkills(openTestGuide())
  const { snapshot } = await skills.resolve(undefined)
  await expect(skills.resolve(undefined, { ...snapshot, digest: 'earlier' })).rejects.toThrow('AGENT_SKILL_UPDATED')
  await expect(new AssistantSkills(openTestGuide((bundle) => (bundle.digest = ''))).catalog()).rejects.toThrow('AGENT_SKILL_UNAVAILABLE')
})

import { expect, test } from 'vitest'
import { sampleCharacter, sampleWorld } from '#schema/canvas/world-assets/sample-world'
import { identifyPersons } from '#schema/scripts/assets/character-forms'
import { createSampleAsset } from '#schema/scripts/assets/sample-assets'
import { createSampleScript } from '#schema/scripts/sample-scripts'
import { takeUpNamedAssets } from './take-up-assets'

const characters = ['Mara', 'Mara (in mourning)', 'Tanaka', 'Tanaka (wife)', 'Jan'].map((name) =>
  sampleCharacter({ id: name, name, gender: name === 'Tanaka' ? 'male' : 'female' }),
)
const world = sampleWorld({ characters })
const script = createSampleScript([], {
  characters: ['Mara', 'Tanaka'].map((name) => createSampleAsset({ id: `own ${name}`, name, promotedEntityId: name })),
})

test.each([
  { text: 'Mara (in mourning) walks.', added: ['Mara (in mourning)'], isLook: true },
  { text: '@Tanaka (wife) walks.', marked: 'Tanaka (wife)', added: ['Tanaka (wife)'], isLook: false },
  { text: '@Jan walks.', marked: 'Jan', added: ['Jan'], isLook: false },
  { text: '@Mara walks.', marked: 'Mara', added: [] },
  // Nobody would take him for anybody of the storyboard.
  { text: 'Jan walks.', added: [] },
])('a storyboard of Mara and Tanaka takes up of the World $added for "$text"', ({ text, marked, added, isLook }) => {
  const mentionRefs = marked ? [{ id: marked, label: marked, source: 'world_asset', kind: 'character', entityId: marked } as const] : []
  const taken = takeUpNamedAssets(script, { text, mentionRefs }, world)
  const newcomers = taken.script.characters.slice(script.characters.length)
  expect(newcomers.map(({ promotedEntityId }) => promotedEntityId)).toEqual(added)
  if (marked && added.length > 0) expect(taken.mentionRefs?.[0]?.scriptAssetId).toBe(newcomers[0]?.id)
  const personOf = identifyPersons(taken.script.characters)
  const persons = new Set(personOf.values())
  if (isLook !== undefined) expect(persons.size < personOf.size).toBe(isLook)
})

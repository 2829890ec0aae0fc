import { expect, test } from 'vitest'
import { collectBlobHashesFromJsonValue, rewriteJsonValue } from './reference-rewriting'

const ids = new Map([
  ['character_mei', 'character_new'],
  ['scene/夜', 'scene/new 夜'],
])

const cases = [
  { name: 'a text that is an id', from: 'character_mei', to: 'character_new' },
  { name: 'a mention of a known entity', from: 'world-entity:character:character_mei', to: 'world-entity:character:character_new' },
  {
    name: 'no mention of another entity',
    from: 'world-entity:character:character_meiling',
    to: 'world-entity:character:character_meiling',
  },
  {
    name: 'an id in an address, plain and encoded',
    from: 'tovan://scene/scene/夜?back=scene%2F%E5%A4%9C',
    to: 'tovan://scene/scene/new 夜?back=scene%2Fnew%20%E5%A4%9C',
  },
  { name: 'no part of another id in an address', from: 'tovan://character/character_meiling', to: 'tovan://character/character_meiling' },
  { name: 'no id inside prose', from: 'see character_mei', to: 'see character_mei' },
  {
    name: 'values at every depth, and no keys',
    from: { character_mei: [{ id: 'character_mei' }, 3, null] },
    to: { character_mei: [{ id: 'character_new' }, 3, null] },
  },
]
for (const { name, from, to } of cases) {
  test(`rewrites ${name}`, () => expect(rewriteJsonValue<unknown>(from, ids)).toEqual(to))
}

test('finds every blob that a document names, however it names it', () => {
  const [first, second, third] = ['a', 'b', 'c'].map((digit) => `sha256:${digit.repeat(64)}`)
  const document = {
    [`sha256:${'d'.repeat(64)}`]: 'a key is no reference',
    prompt: `${second?.toUpperCase().replace('SHA', 'sha')} beside ${first}`,
    nested: [{ url: `tovan://blob/${encodeURIComponent(third ?? '')}` }, { broken: 'tovan://blob/%' }, first],
  }
  expect([...collectBlobHashesFromJsonValue(document)]).toEqual([second, first, third])
})

import { expect, test } from 'vitest'
import { resolveWorldEntityMentions } from './world-entity-mentions'

const entity = (id: string, name: string) => ({ id, name })
const world = {
  world: { id: 'w1' },
  characters: [entity('c1', '林远'), entity('c2', '林远山'), entity('c3', 'Ada Lovelace'), entity('c4', ' '), entity('c5', '青铜门')],
  scenes: [entity('s1', '旧码头')],
  props: [entity('p1', '青铜门'), entity('p2', '铜灯')],
}

const cases = [
  { name: 'takes the longest name', text: '@林远山到了，@林远说', expected: ['c2', 'c1'] },
  { name: 'reads width forms and letter case alike', text: '＠ada lovelace与@ADA LOVELACE', expected: ['c3'] },
  { name: 'skips an "@" without a known name', text: '写信到 a@b.c，@@旧码头', expected: ['s1'] },
  { name: 'prefers the character of two entities with one name', text: '@青铜门前', expected: ['c5'] },
  { name: 'tells each entity once, at its first place', text: '@铜灯@旧码头@铜灯', expected: ['p2', 's1'] },
  { name: 'finds nothing without an "@"', text: '林远', expected: [] },
]
for (const { name, text, expected } of cases) {
  test(name, () => expect(resolveWorldEntityMentions(text, world).map(({ entityId }) => entityId)).toEqual(expected))
}

test('tells the stored name and the world', () => {
  expect(resolveWorldEntityMentions('@ada lovelace', world)).toEqual([
    { kind: 'character', entityId: 'c3', entityName: 'Ada Lovelace', worldId: 'w1' },
  ])
})

test('knows a renamed entity by the name in its script, unless another one has that now', () => {
  const scriptNames = [
    { name: '林远·老年', entityId: 'c3' },
    { name: '铜灯', entityId: 'c1' },
  ]
  const mentions = resolveWorldEntityMentions('@林远·老年提着@铜灯', world, scriptNames)
  expect(mentions.map(({ entityId, entityName }) => [entityId, entityName])).toEqual([
    ['c3', 'Ada Lovelace'],
    ['p2', '铜灯'],
  ])
})

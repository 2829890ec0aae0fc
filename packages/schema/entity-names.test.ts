import { expect, test } from 'vitest'
import { createDuplicateNameErrorMessage, findDuplicateName, isDuplicateNameError } from './entity-names'

const worlds = [
  { id: 'a', name: 'Ｍoon  Harbour' },
  { id: 'b', name: '月港' },
]

const cases = [
  { name: ' moon harbour ', excluded: undefined, expected: 'a' },
  { name: 'Moon Harbour', excluded: 'a', expected: undefined },
  { name: '月港 ', excluded: 'a', expected: 'b' },
  { name: 'Moonharbour', excluded: undefined, expected: undefined },
]
for (const { name, excluded, expected } of cases) {
  test(`finds the name that reads like "${name}"`, () => expect(findDuplicateName(worlds, name, excluded)?.id).toBe(expected))
}

test('a duplicate-name failure is recognised behind the prefixes that the bridge adds', () => {
  const message = createDuplicateNameErrorMessage('world_asset', '月港')
  expect(isDuplicateNameError(new Error(`Error invoking 'localStore.createScene': Error: ${message}`))).toBe(true)
  expect(isDuplicateNameError(new Error('World world_1 was not found.'))).toBe(false)
})

import { expect, test } from 'vitest'
import { createUniqueNumberedName } from './create-unique-numbered-name'

const cases: [string, string[], string][] = [
  ['Project', [], 'Project 1'],
  ['Project', ['Alpha', 'Beta'], 'Project 3'],
  ['Project', ['Project 3', 'Beta'], 'Project 4'],
  ['Project', ['Project 2'], 'Project 3'],
  ['World', ['World'], 'World 2'],
  ['World', ['Alpha', 'ｗｏｒｌｄ  ３'], 'World 4'],
]
for (const [baseName, existing, expected] of cases) {
  test(`a new ${baseName} beside [${existing.join()}] becomes ${expected}`, () =>
    expect(createUniqueNumberedName(baseName, existing)).toBe(expected))
}

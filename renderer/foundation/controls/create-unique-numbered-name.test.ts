/*
 * Runs a table of base name, existing names and expected result through the numbering.
 */
import { expect, test } from 'vitest'
import { createUniqueNumberedName } from './create-unique-numbered-name'

/**
 * Beside "Project 2" one match makes the first try 2, which is taken, so 3 follows.
 */
const cases: [string, string[], string][] = [
  ['Project', [], 'Project 1'],
  ['Project', ['Alpha', 'Beta'], 'Project 1'],
  ['Project', ['Project 2', 'Beta'], 'Project 3'],
  ['World', ['World'], 'World 2'],
  ['World', ['World', 'ｗｏｒｌｄ  ３'], 'World 4'],
]
for (const [baseName, existing, expected] of cases) {
  test(`a new ${baseName} beside [${existing.join()}] becomes ${expected}`, () =>
    expect(createUniqueNumberedName(baseName, existing)).toBe(expected))
}

/*
 * Checks that the list of features leaves no slot unfilled. The slots are found by searching the
 * source texts for `createSlot`, so a new one in a .ts file is covered without being listed here.
 */
import { expect, test } from 'vitest'
import { createTestEditor } from '../workbench/editor/test-editor'
import type { Slot } from '../workbench/features/slot'
import { FEATURES } from './features'

const sources = import.meta.glob<string>(['../**/*.ts', '!../**/*.test.ts'], { query: '?raw', import: 'default' })
const modules = import.meta.glob<Record<string, Slot<unknown>>>(['../**/*.ts', '!../**/*.test.ts'])

async function findSlots() {
  const found = Object.entries(modules).map(async ([path, load]) => {
    // For `export const worldAccessSlot = createSlot(…)` this yields 'worldAccessSlot'; a line
    // break after the equals sign is allowed. Modules without a match are never loaded.
    const names = (await sources[path]!()).match(/\w+(?= =\s+createSlot\b)/g) ?? []
    return Promise.all(names.map(async (name) => ({ name, slot: (await load())[name]! })))
  })
  return (await Promise.all(found)).flat()
}

test('the features of the project page fill every slot', async () => {
  const slots = await findSlots()
  const listEmpty = (features: typeof FEATURES) => {
    const editor = createTestEditor({}, {}, features)
    return slots.filter(({ slot }) => slot.of(editor) === undefined).map(({ name }) => name)
  }
  // Shows that the search finds slots and that they start out empty; otherwise the empty list
  // below could pass for want of any slots.
  expect(listEmpty([])).toContain('worldAccessSlot')
  expect(listEmpty(FEATURES)).toEqual([])
})

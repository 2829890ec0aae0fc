/*
 * Pins down how a canvas found in a shared folder is expected to relate to the history in the
 * store, using short words in place of hashes. Both tests start from the same two writes; the
 * table varies the folder's canvas and the other computer's lists, and the last test adopts a
 * diverged canvas before writing again.
 */
import { expect, test } from 'vitest'
import { openTestStore } from '../../store/test-store'
import type { FolderContext } from '../service/folder-context'
import { compareCanvas, rememberAdopted, rememberWritten } from './canvas-history'
import type { ProjectFolder } from './project-folder'

const folderWith = (hash: string, otherHistory: string[][]) =>
  ({ canvas: { hash }, otherHistory, manifest: { projectId: 'pilot' } }) as unknown as ProjectFolder

/** This computer has written "one" and then "two", and the other has begun with "one". */
function openHistory() {
  const context = { store: openTestStore(), knownCanvases: new Map() } as unknown as FolderContext
  // The order counts: "two" ends up as the current canvas and "one" as a former one.
  for (const hash of ['one', 'two']) rememberWritten(context, 'pilot', { hash, document: {} })
  return context
}

/**
 * Each inner list puts a canvas before the one it was made from. So "four" reaches "two" only
 * through both lists, while "three" made from "one" bypasses "two" and is expected to be apart.
 */
const cases = [
  { name: 'its own last canvas', canvas: 'two', others: [['one']], expected: 'same' },
  { name: 'a former canvas that somebody has put back', canvas: 'one', others: [['one']], expected: 'earlier' },
  { name: 'what the other has made of its last canvas', canvas: 'three', others: [['three', 'two']], expected: 'continued' },
  {
    name: 'the last of several that the other has made of it',
    canvas: 'four',
    others: [
      ['four', 'three'],
      ['three', 'two'],
    ],
    expected: 'continued',
  },
  { name: 'what the other has made of a former canvas', canvas: 'three', others: [['three', 'one']], expected: 'apart' },
  { name: 'a canvas of which nobody tells yet', canvas: 'three', others: [['one']], expected: undefined },
]
test.each(cases)('a computer that shares the folder recognises $name', ({ canvas, others, expected }) => {
  expect(compareCanvas(openHistory(), folderWith(canvas, others))).toBe(expected)
})

test('what a computer writes after it has united two canvases goes on from both', () => {
  const context = openHistory()
  // "three" comes from "one", as "two" does, so neither contains the other before the union.
  rememberAdopted(context, folderWith('three', [['three', 'one']]), {})
  rememberWritten(context, 'pilot', { hash: 'united', document: {} })
  expect(context.store.workspaces.getCanvasHistory('pilot').origins[0]).toEqual(['united', 'three', 'two'])
})

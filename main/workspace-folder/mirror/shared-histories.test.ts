import { expect, test } from 'vitest'
import type { DocumentHistory } from '../../store'
import { openTestStore } from '../../store/test-store'
import type { FolderContext } from '../service/folder-context'
import { compareDocument, findCommonDocument, rememberAdopted, rememberWritten, type SharedDocument } from './shared-histories'

const LONG_AFTER = 300

type Version = DocumentHistory['version']

const folderWith = (hash: string, written: Record<string, Version>) => {
  const others = [{ canvas: hash, version: {}, written: Object.entries(written).map(([of, version]) => ({ hash: of, version })) }]
  return { id: 'pilot', file: { hash }, histories: { others, present: others, isShared: true, isTold: false } } as unknown as SharedDocument
}

/** This computer has written "one" and then "two". */
async function openHistory() {
  const context = { store: openTestStore(), keptDocuments: new Map() } as unknown as FolderContext
  const own = context.store.workspaces.getComputerId().slice(0, 16)
  for (const hash of ['one', 'two']) await rememberWritten(context, folderWith('', {}), { hash, document: { hash } })
  return { context, own }
}

const cases: { name: string; canvas: string; others: (own: string) => Record<string, Version>; expected: string | undefined }[] = [
  { name: 'its own last canvas', canvas: 'two', others: () => ({}), expected: 'same' },
  { name: 'a former canvas that somebody has put back', canvas: 'one', others: () => ({}), expected: 'earlier' },
  {
    name: 'what the other has made of its last canvas, also long after that',
    canvas: 'three',
    others: (own) => ({ three: { [own]: 2, other: LONG_AFTER } }),
    expected: 'continued',
  },
  {
    name: 'what the other has made of a former canvas',
    canvas: 'three',
    others: (own) => ({ three: { [own]: 1, other: 1 } }),
    expected: 'apart',
  },
  {
    name: 'what the other has made of its last canvas before this one told of that',
    canvas: 'three',
    others: () => ({ three: { two: 1, other: 1 } }),
    expected: 'continued',
  },
  { name: 'a canvas of which nobody tells yet', canvas: 'three', others: () => ({}), expected: undefined },
]
test.each(cases)('a computer that shares the folder recognises $name', async ({ canvas, others, expected }) => {
  const { context, own } = await openHistory()
  expect(compareDocument(context, folderWith(canvas, others(own)))).toBe(expected)
})

test('what a computer writes after it has united two canvases goes on from both', async () => {
  const { context, own } = await openHistory()
  await rememberAdopted(context, folderWith('three', { three: { [own]: 1, other: 1 } }), {})
  await rememberWritten(context, folderWith('three', {}), { hash: 'united', document: {} })
  expect(context.store.workspaces.getDocumentHistory('pilot').version).toEqual({ [own]: 3, other: 1 })
})

test('the canvas that another computer has gone on from is kept, however often this one has written since', async () => {
  const { context, own } = await openHistory()
  const folder = folderWith('theirs', { theirs: { [own]: 2, other: 1 } })
  folder.histories.others[0]!.version = { [own]: 2 }
  for (let count = 0; count < LONG_AFTER; count++) await rememberWritten(context, folder, { hash: `later ${count}`, document: {} })
  expect(await findCommonDocument(context, folder, {})).toEqual({ hash: 'two' })
})

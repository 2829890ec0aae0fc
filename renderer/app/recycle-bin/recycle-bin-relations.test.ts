/*
 * Checks the order of removals and restores, the search for parents that have to come back first,
 * and the grouping of the list. The tests share one small bin with a project and its nodes, a
 * World and its asset, and a node whose scope sets it apart. Items are requested by id and
 * compared by display name, which are the same words here.
 */
import { expect, test } from 'vitest'
import { deleted } from '../../library/test-shell'
import { createRecycleBinGroups } from './recycle-bin-groups'
import { expandRecycleBinRemoval, findRecycleBinRestoreParents, orderRecycleBinRestore } from './recycle-bin-relations'

const film = deleted('Film')
const shot = deleted('Shot', { kind: 'node', parentId: 'Film', parentName: 'Film', deletedAt: '2024-12-25' })
const note = deleted('Note', { kind: 'node', parentId: 'Film', parentName: 'Film', deletedAt: '2024-12-26' })
/** Of a project with the same id in the account's own part of the folder. */
const elsewhere = deleted('Elsewhere', { kind: 'node', parentId: 'Film', scope: 'personal' })
/**
 * Names another bin item as its home, besides its project. It joins the list only in the restore
 * test, so the other expectations do without it.
 */
const clip = deleted('Clip', { kind: 'node', parentId: 'Film', homeItemIds: ['Note'] })
const lamp = deleted('Lamp', { kind: 'asset', parentId: 'Harbour', parentName: 'Harbour' })
const harbour = deleted('Harbour', { kind: 'world' })
/**
 * Shot stands before Film and Note after it, so neither expected order can come from the list
 * itself; the functions have to sort.
 */
const items = [shot, film, note, lamp, elsewhere, harbour]
const names = (list: readonly { displayName: string }[]) => list.map(({ displayName }) => displayName)

test('a project takes its deleted nodes along, and goes after them', () => {
  expect(names(expandRecycleBinRemoval(items, ['Film']))).toEqual(['Shot', 'Note', 'Film'])
  expect(names(expandRecycleBinRemoval(items, ['Shot']))).toEqual(['Shot'])
})

test('a project comes back before its nodes', () => {
  // An id that matches no listed item, such as 'gone', is left out without an error.
  expect(names(orderRecycleBinRestore(items, ['Shot', 'Film', 'gone']))).toEqual(['Film', 'Shot'])
})

test('what belongs to something deleted needs that, each once, and some need it in vain', () => {
  const find = (ids: string[], projects: string[] = []) => {
    const { parents, missing } = findRecycleBinRestoreParents([...items, clip], ids, new Set(projects), new Set())
    return { parents: names(parents), missing: names(missing) }
  }
  // Shot and Note both need Film, yet it is named once. When Film is requested as well, as in the
  // next line, nothing is left to ask for.
  expect(find(['Shot', 'Note', 'Lamp'])).toEqual({ parents: ['Film', 'Harbour'], missing: [] })
  expect(find(['Shot', 'Film'])).toEqual({ parents: [], missing: [] })
  expect(find(['Elsewhere'])).toEqual({ parents: [], missing: ['Elsewhere'] })
  expect(find(['Shot', 'Elsewhere'], ['Film'])).toEqual({ parents: [], missing: [] })
  // The project is active, but Clip still needs Note: home items are looked at before the check
  // for an active parent.
  expect(find(['Clip'], ['Film'])).toEqual({ parents: ['Note'], missing: [] })
  expect(find(['Clip', 'Note'], ['Film'])).toEqual({ parents: [], missing: [] })
})

test('each project and world has its own group, the latest deletion first', () => {
  const groups = createRecycleBinGroups(items, (key) => `${key} `)
  expect(groups.map(({ label, items: members }) => [label.trim(), ...names(members)])).toEqual([
    ['recycleBin.groups.projects', 'Film'],
    ['recycleBin.groups.projectPrefix Film', 'Note', 'Shot'],
    ['recycleBin.groups.projectPrefix recycleBin.groups.unknown', 'Elsewhere'],
    ['recycleBin.groups.worlds', 'Harbour'],
    ['recycleBin.groups.worldPrefix Harbour', 'Lamp'],
  ])
})

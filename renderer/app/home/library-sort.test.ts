/*
 * Checks the order that sortLibraryEntities gives for both fields, with three projects of which
 * two were made at the same time.
 */
import { expect, test } from 'vitest'
import { sortLibraryEntities } from './library-sort'

test('of two projects made at the same time, the one changed later comes first', () => {
  const project = (id: string, createdAt: string, updatedAt: string) => ({ id, createdAt, updatedAt })
  const projects = [project('a', '2024-01', '2024-01'), project('b', '2024-01', '2024-03'), project('c', '2024-02', '2024-02')]
  const order = (field: 'createdAt' | 'updatedAt') => sortLibraryEntities(projects, field).map(({ id }) => id)
  // a and b tie on '2024-01', so the later change, '2024-03' against '2024-01', puts b before a.
  expect(order('createdAt')).toEqual(['c', 'b', 'a'])
  expect(order('updatedAt')).toEqual(['b', 'c', 'a'])
})

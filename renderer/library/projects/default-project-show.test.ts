/*
 * Checks which show a project gets by default, and that simultaneous requests don't end with two
 * shows or an error. The choice is tested on plain lists, the creation against a small store in
 * memory that refuses a title already taken.
 */
import { expect, test } from 'vitest'
import type { ShowInput, ShowRecord } from '#schema/production/shots/shot'
import { ensureDefaultProjectShow, selectDefaultProjectShow } from './default-project-show'

const request = { projectId: 'film', projectName: 'Pilot', worldId: 'harbour' }
/**
 * The id serves as the title too, and "2" as the usual creation time, so a case makes a show older
 * by giving it "1".
 */
const show = (id: string, fields: Partial<ShowRecord> = {}) =>
  ({ id, title: id, worldId: 'harbour', createdAt: '2', ...fields }) as ShowRecord

test.for([
  { name: 'the one named like the project', shows: [show('old', { createdAt: '1' }), show('Pilot')], expected: 'Pilot' },
  { name: 'else the oldest', shows: [show('a'), show('b', { createdAt: '1' })], expected: 'b' },
  { name: 'of two as old, the first by id', shows: [show('b'), show('a')], expected: 'a' },
  { name: 'never one of another world', shows: [show('Pilot', { worldId: 'desert' })], expected: undefined },
])('the default show is $name', ({ shows, expected }) => {
  expect(selectDefaultProjectShow(shows, request)?.id).toBe(expected)
})

test('two requests at once get the same new show', async () => {
  const shows = [show('other', { worldId: 'desert' })]
  const store = {
    // Returns a copy, so a request goes on with the list as it was when it asked, even if the
    // other adds a show meanwhile.
    listShows: async () => [...shows],
    async createShow({ title }: ShowInput) {
      if (shows.some((known) => known.title === title)) throw new Error('The title is taken.')
      shows.push(show(title))
      return show(title)
    },
  }
  // Both requests see only the show of the other world and choose "Pilot 1". The second creation
  // is refused, and that request then finds the first one's show by reading the list again.
  const both = await Promise.all([ensureDefaultProjectShow(store, request), ensureDefaultProjectShow(store, request)])
  expect(both.map(({ title }) => title)).toEqual(['Pilot 1', 'Pilot 1'])
})

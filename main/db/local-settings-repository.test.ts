/*
 * Checks the typed getters of the settings against five keys, one for each way in which a value
 * can be present, replaced, deleted or broken.
 */
import { expect, test } from 'vitest'
import { LocalSettingsRepository } from './local-settings-repository'
import { openTestDatabase } from './test-database'

test('a setting reads back as what it is, and as not set where it is missing, unreadable or of another type', () => {
  const db = openTestDatabase()
  const settings = new LocalSettingsRepository(db)
  settings.setJson('count', 3)
  settings.setJson('name', '月港')
  settings.setJson('name', 'Harbour')
  settings.setJson('on', false)
  settings.setJson('gone', true)
  settings.delete('gone')
  // Written past the repository, since setJson can only store text that JSON.stringify has made.
  db.prepare(`INSERT INTO local_settings VALUES ('broken', '{"half', '')`).run()

  const keys = ['count', 'name', 'on', 'gone', 'broken']
  // The results stand in the order of the keys, so 'count' comes first and 'broken' last.
  expect(keys.map((key) => settings.getJson(key))).toEqual([3, 'Harbour', false, null, null])
  expect(keys.map((key) => settings.getString(key))).toEqual([null, 'Harbour', null, null, null])
  expect(keys.map((key) => settings.getBoolean(key))).toEqual([null, null, false, null, null])
})

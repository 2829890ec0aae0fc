import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { LOCAL_SHARED_WORKSPACE_ID } from '#schema/records/workspace'
import { readJsonFile, unifiedDatabasePath, writeDatabase, writeJsonFile } from '../main/database-safety'
import { insertRows, openDatabaseAt } from '../main/db/migrations/migration-fixture'
import { newUserDataFolder, openPage, runStudio, startStudio } from './studio'

test('an update that fails leaves the library as it was, and a later version opens it', async () => {
  const userDataFolder = newUserDataFolder()
  const databasePath = unifiedDatabasePath(userDataFolder)
  const db = openDatabaseAt('0014', databasePath)
  insertRows(db, 'projects', [{ id: 'film', name: 'Lanterns', document_storage_key: 'film', workspace_id: LOCAL_SHARED_WORKSPACE_ID }])
  // A later migration makes a table of this name.
  db.exec('CREATE TABLE canvas_media_versions (other)').close()
  const before = readFileSync(databasePath)

  const studio = runStudio({ userDataFolder })
  const page = await openPage(studio)
  const press = (name: string) => page.getByRole('button', { name, exact: true }).last().click()
  await page.getByRole('heading', { name: 'Your library needs a repair' }).waitFor()
  await press('Repair and restart')
  await page.getByRole('alert').waitFor()
  expect(readFileSync(databasePath).equals(before)).toBe(true)

  await press('More options')
  await press('Go back to the backup')
  await page.getByText('Go back to the backup?').waitFor()
  await press('Go back to the backup')
  await page.getByRole('heading', { name: 'The backup is back' }).waitFor()
  await press('Quit')
  expect(await studio.ended).toBe(0)

  writeDatabase(databasePath, (db) => db.exec('DROP TABLE canvas_media_versions'))
  const failurePath = `${userDataFolder}/database-backups/migration-failure.json`
  writeJsonFile(failurePath, { ...readJsonFile(failurePath), appVersion: '0.0.1' })
  const updated = await startStudio({ userDataFolder })
  const projects = await updated.page.evaluate(() => window.tovan!.localStore.listProjects())
  expect(projects.map(({ name }) => name)).toContain('Lanterns')
})

/*
 * Breaks the library database on purpose and gets it back through the studio's own recovery
 * screens. The first test makes a migration fail and expects the database file to stay the same
 * byte for byte; the second damages the file, then empties it, and compares the projects before
 * and after. The launches within a test share one user data folder, so each has to end before the
 * database is touched from outside or the next one starts.
 */
import { closeSync, existsSync, openSync, readFileSync, statSync, truncateSync, writeFileSync, writeSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { expect, test } from 'vitest'
import { LOCAL_SHARED_WORKSPACE_ID } from '#schema/records/workspace'
import { DatabaseMigrationRecoveryService, readJsonFile, unifiedDatabasePath, writeDatabase, writeJsonFile } from '../main/database-safety'
import { insertRows, openDatabaseAt } from '../main/db/migrations/migration-fixture'
import { newUserDataFolder, openPage, runStudio, startStudio } from './studio'

test('an update that fails leaves the library as it was, and a later version opens it', async () => {
  const userDataFolder = newUserDataFolder()
  const databasePath = unifiedDatabasePath(userDataFolder)
  // The schema stops at migration 0014, which leaves the studio later ones to run when it starts.
  const db = openDatabaseAt('0014', databasePath)
  insertRows(db, 'projects', [{ id: 'film', name: 'Lanterns', document_storage_key: 'film', workspace_id: LOCAL_SHARED_WORKSPACE_ID }])
  // A later migration makes a table of this name.
  db.exec('CREATE TABLE canvas_media_versions (other)').close()
  // Read after the close above, so these are the bytes the studio will find.
  const before = readFileSync(databasePath)

  const studio = runStudio({ userDataFolder })
  const page = await openPage(studio)
  // "Go back to the backup" is pressed twice, once to ask and once to confirm. The last match is
  // the button of the confirmation, which comes later in the page.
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

  // The restored backup still holds the table that was in the way. Without this the migration
  // would fail again.
  writeDatabase(databasePath, (db) => db.exec('DROP TABLE canvas_media_versions'))
  const failurePath = `${userDataFolder}/database-backups/migration-failure.json`
  // The note of the failure names the version that failed. With another one in it, the studio
  // counts as a different version and tries the migration again.
  writeJsonFile(failurePath, { ...readJsonFile(failurePath), appVersion: '0.0.1' })
  const updated = await startStudio({ userDataFolder })
  const projects = await updated.page.evaluate(() => window.tovan!.localStore.listProjects())
  expect(projects.map(({ name }) => name)).toContain('Lanterns')
})

/** A studio that isn't installed starts again through npm. This one only notes that it was asked to. */
function standInForRestarts(): { environment: Record<string, string>; wasAsked: () => boolean } {
  const folder = newUserDataFolder()
  const note = join(folder, 'asked')
  // The script has to be executable and its folder has to come first in PATH, or the real npm
  // would be found instead.
  writeFileSync(join(folder, 'npm'), `#!/bin/sh\ntouch '${note}'\n`, { mode: 0o755 })
  return { environment: { PATH: `${folder}${delimiter}${process.env.PATH}` }, wasAsked: () => existsSync(note) }
}

test.runIf(process.platform === 'linux')('a lost library comes back from its backup, from the workspace folder and from both', async () => {
  const userDataFolder = newUserDataFolder()
  const databasePath = unifiedDatabasePath(userDataFolder)

  // Saves a text for each named project in a fresh launch, then answers one line for every project
  // in the library, such as "Lanterns: second". With no edits it just reads, which is how the
  // state after a recovery is compared.
  async function work(edits: Record<string, string>) {
    const studio = await startStudio({ userDataFolder })
    const texts = await studio.page.evaluate(async (wanted) => {
      const { localStore } = window.tovan!
      for (const [name, text] of Object.entries(wanted)) {
        // A project that is already there is reused, so a second round changes its text and makes
        // no double.
        const known = (await localStore.listProjects()).find((project) => project.name === name)
        const { id } = known ?? (await localStore.createProject(name))
        const windows = [{ id: 'note', kind: 'text', x: 0, y: 0, width: 300, height: 200, data: { text } }]
        await localStore.saveCanvasDocument(id, { version: 1, windows, connections: [] })
      }
      const projects = await localStore.listProjects()
      const documents = await Promise.all(projects.map(({ id }) => localStore.getCanvasDocument(id)))
      // The pattern takes a single word, so texts given here can't have spaces. A project without
      // a text gives "name: ", and sorting makes the comparison independent of the order of the
      // list.
      return projects.map(({ name }, index) => `${name}: ${JSON.stringify(documents[index]).match(/"text":"(\w+)"/)?.[1] ?? ''}`).sort()
    }, edits)
    expect(await studio.quit()).toBe(0)
    return texts
  }

  async function recover(choice: string) {
    const { environment, wasAsked } = standInForRestarts()
    const studio = runStudio({ userDataFolder, environment })
    const page = await openPage(studio)
    await page.getByRole('heading', { name: 'Your library can’t be opened' }).waitFor()
    await page.getByRole('button', { name: choice, exact: true }).click()
    expect(await studio.ended).toBe(0)
    expect(wasAsked()).toBe(true)
  }

  await work({ Lanterns: 'first' })
  // Taken between the two rounds of work: this backup knows "first" and no Gulls. Getting
  // everything back later therefore takes more than the backup alone.
  await new DatabaseMigrationRecoveryService({ userDataDir: userDataFolder, appVersion: '0.9.0' }).ensureSafetyBackup()
  const all = await work({ Lanterns: 'second', Gulls: 'new' })
  expect(all).toEqual(expect.arrayContaining(['Gulls: new', 'Lanterns: second']))
  // Two projects are made here, and the library holds one more besides.
  expect(all).toHaveLength(3)

  const file = openSync(databasePath, 'r+')
  // Overwrites as many bytes as half the file, from byte 8192 on. The beginning stays as it was,
  // so the file is damaged but not empty; "r+" keeps the rest from being cut off.
  writeSync(file, Buffer.alloc(statSync(databasePath).size / 2, 'x'), 0, null, 8192)
  closeSync(file)
  await recover('Go back to the backup')
  expect(await work({})).toEqual(all)

  // This time the backup isn't chosen, so the projects have to return from the workspace folder.
  truncateSync(databasePath, 0)
  await recover('Make a new library')
  expect(await work({})).toEqual(all)
})

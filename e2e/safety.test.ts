/*
 * Checks how the studio guards its data folder and its page: the folder's access rights, the
 * scripts that the page lets run, and the refusal of a database with an unknown migration. Each
 * test prepares a folder of its own before the studio starts on it.
 */
import { chmodSync, statSync } from 'node:fs'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { expect, test } from 'vitest'
import { newUserDataFolder, openPage, runStudio, startStudio } from './studio'

test('other users stay out of the data, and the page runs no script that a text brings', async () => {
  const userDataFolder = newUserDataFolder()
  // Opens the folder to others first, so that the 0700 found below must come from the studio's
  // start.
  chmodSync(userDataFolder, 0o755)
  const { page } = await startStudio({ userDataFolder })
  await page.getByRole('button', { name: 'New project' }).waitFor()
  if (process.platform !== 'win32') expect(statSync(userDataFolder).mode & 0o777).toBe(0o700)

  const outcome = await page.evaluate(async () => {
    const holder = document.createElement('div')
    holder.innerHTML = `<img src="missing" onerror="this.title = 'ran'">`
    // Waiting for the image's error event makes sure that the inline handler had its chance to
    // run.
    await new Promise((resolve) => holder.firstChild!.addEventListener('error', resolve))
    // The policy must not go too far: compiling WebAssembly and starting a worker from a blob
    // still have to work. If the worker were blocked, its message would never come.
    await WebAssembly.compile(new Uint8Array([0, 0x61, 0x73, 0x6d, 1, 0, 0, 0]))
    const worker = new Worker(URL.createObjectURL(new Blob(['postMessage("ran")'], { type: 'text/javascript' })))
    const told = await new Promise<MessageEvent>((resolve) => worker.addEventListener('message', resolve))
    return { handler: holder.querySelector('img')!.title, worker: told.data }
  })
  expect(outcome).toEqual({ handler: '', worker: 'ran' })
})

test('the data of a newer version is refused in plain words', async () => {
  const userDataFolder = newUserDataFolder()
  const db = new Database(join(userDataFolder, 'tovan-studio.sqlite3'))
  db.exec(`CREATE TABLE schema_migrations (version, name, checksum, applied_at);
    INSERT INTO schema_migrations VALUES ('9999', 'of_the_future', '', '')`)
  // Closed before the studio opens the same file.
  db.close()
  const page = await openPage(runStudio({ userDataFolder }))
  await page.getByText('A newer version of the studio has used this library.').waitFor()
})

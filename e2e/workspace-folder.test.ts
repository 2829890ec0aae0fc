import { copyFileSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { newUserDataFolder, startStudio } from './studio'

// Other systems bring their own dialogs.
test.runIf(process.platform === 'linux')('a newcomer chooses a folder, finds the sample in it, and edits it there', async () => {
  const [taken, root] = [newUserDataFolder(), newUserDataFolder()]
  const { page, chooseInFolderDialogs } = await startStudio({ withoutFolder: true })
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  const question = page.getByRole('alertdialog', { name: 'Where should your work be kept?' })
  await page.getByRole('heading', { name: 'Projects 1' }).waitFor()
  await expect
    .poll(() => page.evaluate(() => window.tovan!.localStore.getLocalWorkspaceFolder()))
    .toMatchObject({ initializing: false, legacyBrowse: false })
  await page.getByRole('button', { name: 'New project' }).click()
  await question.getByRole('button', { name: 'Later' }).click()
  await question.waitFor({ state: 'detached' })

  mkdirSync(join(taken, 'local/bin'), { recursive: true })
  chooseInFolderDialogs(taken)
  await page.getByRole('button', { name: 'New project' }).click()
  await question.getByRole('button', { name: 'Choose a folder' }).click()
  await page.getByText('This folder could not be opened.').waitFor()

  chooseInFolderDialogs(root)
  await page.getByRole('button', { name: 'New project' }).click()
  await question.getByRole('button', { name: 'Choose a folder' }).click()
  await expect
    .poll(() => page.evaluate(() => window.tovan!.localStore.getLocalWorkspaceFolder()))
    .toMatchObject({ writable: true, status: 'ready' })
  // What the question has interrupted goes on.
  await button('Add a node').waitFor()
  await button('Home').click()
  const projects = await page.evaluate(() => window.tovan!.localStore.listProjects())
  expect(projects).toHaveLength(2)
  const sample = projects.find(({ activeWorldId }) => activeWorldId)
  const directory = join(root, 'local', `${sample!.name}.project`)
  const video = readdirSync(directory).find((name) => name.endsWith('.mp4'))!
  expect(JSON.parse(readFileSync(join(directory, 'canvas.json'), 'utf8'))).toHaveProperty('windows')

  await button(sample!.name).click({ position: { x: 40, y: 100 } })
  await button('Home').waitFor()
  writeFileSync(join(directory, 'Idea.md'), 'A harbour in the rain')
  copyFileSync(join(directory, video), join(directory, `Dropped ${video}`))
  await page.getByText('A harbour in the rain').waitFor({ state: 'attached' })
  await page.getByText(/^Dropped /).waitFor({ state: 'attached' })
})

/*
 * Deletes a video node by saving a canvas without it, and then deletes its project through the
 * menu. After a restart on the same data folder, both are restored from the recycle bin in one go.
 * The canvas as read at the start is the measure for what has to come back: the node itself, its
 * connections and its file on disk.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import { startStudio } from './studio'

const card = (page: Page, name: string) => page.getByRole('button', { name, exact: true })
const listItems = (page: Page) => page.evaluate(() => window.tovan!.localStore.listLocalRecycleBinItems())

const readCanvas = (page: Page, projectId: string) =>
  page.evaluate(async (id) => {
    const document = await window.tovan!.localStore.getCanvasDocument(id)
    return document as { windows: { id: string; type: string; data: { videoBlobHash?: string } }[]; connections: Record<string, string>[] }
  }, projectId)

test('a node and then its project are deleted, and both come back after a restart', async () => {
  const first = await startStudio()
  await first.page.getByRole('heading', { name: 'Projects 1' }).waitFor()
  const { id, name } = (await first.page.evaluate(() => window.tovan!.localStore.listProjects()))[0]!
  const canvas = await readCanvas(first.page, id)
  const video = canvas.windows.find(({ type, data }) => type === 'video-generation' && data.videoBlobHash)!
  // The node is left out by identity, which works because `video` comes from this same array.
  // Connections that hold its id in any field go with it, so that none points to a missing node.
  await first.page.evaluate(([projectId, document]) => window.tovan!.localStore.saveCanvasDocument(projectId, document), [
    id,
    {
      ...canvas,
      windows: canvas.windows.filter((node) => node !== video),
      connections: canvas.connections.filter((connection) => !Object.values(connection).includes(video.id)),
    },
  ] as const)
  await card(first.page, name).click({ button: 'right', position: { x: 40, y: 100 } })
  await first.page.getByRole('menuitem', { name: 'Delete project' }).click()
  await first.page.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click()
  await first.page.getByRole('heading', { name: 'Projects 0' }).waitFor()
  await first.quit()

  const { page } = await startStudio({ userDataFolder: first.userDataFolder })
  const [project, node] = await listItems(page)
  // The bin keeps two separate entries, the project first, and the node's entry still names its
  // project as the parent.
  expect([project, node]).toMatchObject([{ entityId: id }, { entityId: video.id, parentId: id }])
  await card(page, 'Recycle bin').click()
  // Only the node is chosen here. Its project is in the bin as well, so the restore offers to
  // bring back both, and the bin ends up empty.
  await card(page, node!.displayName).click({ button: 'right', position: { x: 40, y: 100 } })
  await page.getByRole('menuitem', { name: 'Restore' }).click()
  await page.getByRole('button', { name: 'Restore together' }).click()
  await page.getByText('The recycle bin is empty').waitFor()

  const restored = await readCanvas(page, id)
  expect(restored.windows).toHaveLength(canvas.windows.length)
  expect(restored.windows).toContainEqual(video)
  expect(restored.connections).toHaveLength(canvas.connections.length)
  const { rootPath } = await page.evaluate(() => window.tovan!.localStore.getLocalWorkspaceFolder())
  // The node's data alone isn't enough: its file must also be back at the relative path it had in
  // the workspace folder.
  expect(existsSync(join(rootPath!, node!.originalRelativePath))).toBe(true)
})

/*
 * Ends the studio in two ways while an edit is still unsaved and requests are running, then starts
 * it again on the same data folder to see whether the edit was stored.
 */
import { expect, test } from 'vitest'
import { type Studio, startStudio } from './studio'

const ways: { name: string; end: (studio: Studio) => Promise<unknown> }[] = [
  { name: 'the end of the session', end: (studio) => studio.quit() },
  {
    name: 'closing the window',
    end: ({ page, process }) =>
      Promise.all([page.close({ runBeforeUnload: true }), new Promise((resolve) => process.on('close', resolve))]),
  },
]

test.each(ways)('$name keeps the last edits, also while requests run', async ({ end }) => {
  const first = await startStudio()
  await first.page.evaluate(async () => {
    const { localStore, updates } = window.tovan!
    const { id } = await localStore.createProject('draft')
    // As an open canvas does with edits that it hasn't stored yet.
    updates.onPrepareInstall(async () => {
      // The rename is still pending when the end begins. An exit that didn't wait for this
      // callback would leave the name 'draft'.
      await new Promise((resolve) => setTimeout(resolve, 300))
      await localStore.renameProject(id, '雨夜')
    })
    // Each answer starts the next request, so the 20 chains go on until the page or its store is
    // gone.
    const ask = (): Promise<void> => localStore.listProjects().then(ask)
    for (let count = 0; count < 20; count++) ask().catch(() => {})
  })
  await end(first)
  expect(first.process.exitCode).toBe(0)

  const { page } = await startStudio({ userDataFolder: first.userDataFolder })
  const projects = await page.evaluate(() => window.tovan!.localStore.listProjects())
  expect(projects.map(({ name }) => name)).toContain('雨夜')
})

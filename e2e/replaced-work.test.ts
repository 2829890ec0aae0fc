/*
 * Replaces and deletes work in one project, restarts the studio and takes it all back from the
 * recycle bin. The storyboard passes through two states, `corrected` with the user's own words and
 * `written` after it was written again, and the story is replaced by an imported document. These
 * values are noted in the first run and compared in the second. The order of the restores matters,
 * since each one puts what it replaces into the bin.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright'
import { expect, onTestFinished, test } from 'vitest'
import { startStandIns } from '../stand-ins'
import { readCanvas, writeStoryboard } from './main-road'
import { newUserDataFolder, startStudio } from './studio'

const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name, exact: true })

/**
 * Restores the first entry whose name matches, and returns only when the page has confirmed it, so
 * that a read that follows sees the result.
 */
async function restoreFromBin(page: Page, name: RegExp) {
  await button(page, 'Recycle bin').click()
  await button(page, name)
    .first()
    .click({ button: 'right', position: { x: 40, y: 100 } })
  await page.getByRole('menuitem', { name: 'Restore' }).click()
  await page.getByText('Restored').first().waitFor()
}

test('what the user has replaced or deleted in a project comes back after a restart, and what replaced it, too', async () => {
  const standIns = await startStandIns()
  onTestFinished(standIns.close)
  const first = await startStudio({ environment: standIns.env })
  const { page } = first
  // Gives an empty list while there is no script, so that polling can begin before one is stored.
  const readWords = async (from: Page) =>
    (await readCanvas(from)).script.data.script?.shots.map(({ visualDescription }) => visualDescription) ?? []
  const readStory = async (from: Page) => (await readCanvas(from)).document.windows.find(({ type }) => type === 'text-editor')?.data.text
  const closeStoryboard = async () => {
    await button(page, 'Close').last().click()
    await page.getByRole('dialog').waitFor({ state: 'detached' })
  }
  await writeStoryboard(page)
  await page.getByRole('tab', { name: /^Prompts/ }).click()
  // Looks for a cell with at least eight characters in a row, which passes over empty cells and
  // short values.
  await page.locator('.shot-cell').filter({ hasText: /.{8}/ }).first().click()
  await page.locator('.shot-cell-editor:focus-within').waitFor()
  await page.keyboard.type(' By my own hand.')
  await page.keyboard.press('Tab')
  // Leaving the cell with Tab hands in the edit, but storing it takes time. `corrected` must not
  // be read before the words are there.
  await expect.poll(async () => (await readWords(page)).join()).toContain('By my own hand.')
  const corrected = await readWords(page)
  await closeStoryboard()

  await page.locator('.script-card').click({ position: { x: 20, y: 20 } })
  await page.getByRole('region', { name: 'Generation panel' }).getByRole('button', { name: 'Write again' }).click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Write again' }).click()
  await page.getByText('The storyboard is ready.').waitFor()
  await expect.poll(async () => (await readWords(page)).join()).not.toContain('By my own hand.')
  const written = await readWords(page)
  await page.getByRole('tab', { name: /^Prompts/ }).click()
  await button(page, 'Shot actions').first().click()
  await page.getByRole('menuitem', { name: 'Delete' }).click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click()
  // Exactly the first shot is gone, and the others keep their order.
  await expect.poll(() => readWords(page)).toEqual(written.slice(1))
  const countDeletedClips = () =>
    page.evaluate(
      async () =>
        (await window.tovan!.localStore.listLocalRecycleBinItems()).filter(({ displayName }) => displayName.endsWith(', clip 1')).length,
    )
  // The deleted shot's clip is an entry of its own in the bin. Undo has to take it out again and
  // redo has to put it back: 1, 0, 1.
  await expect.poll(countDeletedClips).toBe(1)
  await page.keyboard.press('Control+z')
  await expect.poll(countDeletedClips).toBe(0)
  await page.keyboard.press('Control+Shift+z')
  await expect.poll(countDeletedClips).toBe(1)
  await closeStoryboard()

  const story = await readStory(page)
  const another = join(newUserDataFolder(), 'another.txt')
  writeFileSync(another, 'Another story.')
  // The answer for the file dialog is set before the click that opens it.
  first.chooseInDialogs(another)
  await page
    .locator('[data-canvas-window]')
    .filter({ hasText: String(story).slice(0, 8) })
    .first()
    .click()
  await button(page, /Import/)
    .first()
    .click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Choose a document' }).click()
  await expect.poll(() => readStory(page)).toBe('Another story.')
  await first.quit()

  const second = await startStudio({ environment: standIns.env, userDataFolder: first.userDataFolder })
  await restoreFromBin(second.page, /, clip 1$/)
  // The shot returns to its old place at the front, although its deletion was undone and redone
  // before the restart.
  expect(await readWords(second.page)).toEqual(written)
  /** The storyboard and the story. */
  const restoreBoth = () =>
    second.page.evaluate(async () => {
      const store = window.tovan!.localStore
      const items = await store.listLocalRecycleBinItems()
      await store.restoreLocalRecycleBinItems(items.map(({ id }) => id))
      return items.map(({ nodeType }) => nodeType)
    })
  // Sets are compared because the order of the entries in the bin doesn't matter here.
  expect(new Set(await restoreBoth())).toEqual(new Set(['script', 'text-editor']))
  // Bringing back the older storyboard and story replaces the current ones, which move to the bin
  // in their turn. That's why the same two kinds are found there again, and why the second restore
  // leads back to the newer state.
  expect([await readWords(second.page), await readStory(second.page)]).toEqual([corrected, story])
  expect(new Set(await restoreBoth())).toEqual(new Set(['script', 'text-editor']))
  expect([await readWords(second.page), await readStory(second.page)]).toEqual([written, 'Another story.'])
})

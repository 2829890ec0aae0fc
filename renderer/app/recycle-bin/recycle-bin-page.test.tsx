/*
 * Runs the whole app in a browser against a fake local store and works the recycle bin as a user
 * would. Each test opens the bin through openBin with its own items and store methods, then checks
 * both what the store was asked to do and what the page says afterwards. The items are mutable
 * arrays that the fakes change, so a later reading of the bin shows the outcome.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { LocalWorkspaceState, RecycleBinBatchResult, RecycleBinItem } from '#bridge/local-store/workspace-folder'
import type { LocalStore } from '../../library/local-store'
import { deleted, folderState, renderApp } from '../../library/test-shell'

/**
 * Exact, as the name of an item is also part of the label of its menu button.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })
/**
 * Presses at a fixed point of the item instead of its centre, with Control held to select it.
 */
const select = (name: string) => button(name).click({ modifiers: ['Control'], position: { x: 40, y: 100 } })
const dialog = page.getByRole('alertdialog')

/** The line reaches below the notice. */
const openDetails = () => page.getByText('Details').click({ position: { x: 20, y: 8 } })

async function openBin(items: RecycleBinItem[], store: Partial<LocalStore> = {}) {
  await page.viewport(1440, 900)
  // Does nothing until the app subscribes; from then on it is the app's own listener.
  let push: (state: LocalWorkspaceState) => void = () => {}
  await renderApp({
    projects: ['Rain'],
    store: {
      getLocalWorkspaceFolder: async () => folderState(),
      onLocalWorkspaceFolderDidChange: (listener) => {
        push = listener
        return () => {}
      },
      // Hands out a copy, so changes a test makes to its array reach the app with the next reading
      // and not before. The test's own store methods come after and win over these defaults.
      listLocalRecycleBinItems: async () => [...items],
      ...store,
    },
  })
  await button('Recycle bin').click()
  // Wrapped so that the listener is looked up at the time of the call, and filled up to a whole
  // state from the few fields a test names.
  return { push: (state: Partial<LocalWorkspaceState>) => push(folderState(state)) }
}

/**
 * Its parent id is the id of the deleted project "Film", which is what makes restoring it ask
 * about the parent.
 */
const shot = deleted('Shot', { kind: 'node', parentId: 'Film', parentName: 'Film' })

test('a node comes back with its deleted project, and the user reads what changed', async () => {
  const items = [deleted('Film'), shot]
  const restoreLocalRecycleBinItems = vi.fn(async (ids: string[]): Promise<RecycleBinBatchResult> => {
    // Empties the array for good, which is why the page reports an empty bin at the end.
    const restored = items.splice(0).filter(({ id }) => ids.includes(id))
    return { items: restored.map((item) => ({ ...item, restoredName: `${item.displayName} copy` })), failures: [] }
  })
  await openBin(items, { restoreLocalRecycleBinItems })
  await select('Shot')
  await button('Restore').click()
  await expect.element(dialog).toHaveTextContent('Film')
  await dialog.getByRole('button', { name: 'Restore together' }).click()
  await expect.element(dialog).not.toBeInTheDocument()
  // Just the node was selected. The project was added by the confirmation and stands ahead of the
  // node it contains.
  expect(restoreLocalRecycleBinItems).toHaveBeenCalledExactlyOnceWith(['Film', 'Shot'])
  await openDetails()
  await expect.element(page.getByText('“Film” is now called “Film copy”')).toBeVisible()
  await expect.element(page.getByText('The recycle bin is empty')).toBeVisible()
})

test('what can not be removed is asked about again, and stays selected', async () => {
  const items = [deleted('Film'), deleted('Dawn')]
  const removeLocalRecycleBinItems = vi.fn(async (): Promise<RecycleBinBatchResult> => {
    // The first item is put back and the rest is reported as gone: of Film and Dawn, Film stays
    // and Dawn goes.
    const [film, ...gone] = items.splice(0)
    items.push(film!)
    return { items: gone, failures: [{ id: 'Film', message: "EBUSY: resource busy or locked, rename 'Film'" }] }
  })
  await openBin(items, { removeLocalRecycleBinItems })
  await button('Empty recycle bin').click()
  await dialog.getByRole('checkbox').click()
  await dialog.getByRole('button', { name: 'Delete for good' }).click()
  expect(removeLocalRecycleBinItems).toHaveBeenCalledWith({ itemIds: ['Film', 'Dawn'], skipSystemTrash: true })
  // The second question is an ordinary removal, no longer the emptying of the bin, and it counts
  // the one item left.
  await expect.element(dialog).toHaveTextContent('Remove from the recycle bin?')
  await expect.element(dialog).toHaveTextContent('This device: 1')
  await dialog.getByRole('button', { name: 'Cancel' }).click()
  // Nothing was selected before the bin was emptied, so this selection comes from the failure
  // itself.
  await expect.element(page.getByText('1 selected')).toBeVisible()
  await openDetails()
  // The system's error code is turned into words for the user; the raw message isn't shown here.
  await expect.element(page.getByText('Film: A file or folder is write-protected or in use')).toBeVisible()
})

test('an answer for one folder says nothing in the next', async () => {
  // Keeps the removal unanswered until the test calls finish, so that the folder can change in
  // between.
  let finish: (result: RecycleBinBatchResult) => void = () => {}
  const removeLocalRecycleBinItems = () => new Promise<RecycleBinBatchResult>((resolve) => (finish = resolve))
  const { push } = await openBin([deleted('Film')], { removeLocalRecycleBinItems })
  await select('Film')
  await userEvent.keyboard('{Delete}')
  await dialog.getByRole('button', { name: 'Remove' }).click()
  // Another root path means another folder, and the question about the old one closes though its
  // removal is still running.
  push({ rootPath: '/other' })
  await expect.element(dialog).not.toBeInTheDocument()
  finish({ items: [], failures: [{ id: 'Film', message: 'In use.' }] })
  // Waits until the bin is no longer busy, which shows that the late answer has been dealt with.
  // Without it, the two absences below could hold merely because nothing had happened yet.
  await expect.element(button('Film')).toBeEnabled()
  await expect.element(page.getByText('failed')).not.toBeInTheDocument()
  await expect.element(page.getByText('1 selected')).not.toBeInTheDocument()
})

test('a bin that can not be read offers another try, and follows every scan of the folder', async () => {
  const items = [deleted('Film')]
  // Just the first reading fails; after it the mock falls back to the list. If the app tried again
  // by itself, the items would load and there would be no Retry button to press.
  const listLocalRecycleBinItems = vi.fn(async () => [...items]).mockRejectedValueOnce(new Error('EIO'))
  const { push } = await openBin(items, { listLocalRecycleBinItems })
  await button('Retry').click()
  await expect.element(button('Film')).toBeVisible()
  items.push(deleted('Dawn'))
  // The time of the scan alone changes, and that is enough to have the bin read again and the
  // added item shown.
  push({ lastScanAt: '2024-12-25T08:00:00.000Z' })
  await expect.element(button('Dawn')).toBeVisible()
})

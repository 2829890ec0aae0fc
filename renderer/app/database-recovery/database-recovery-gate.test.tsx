/*
 * Drives the recovery gate in a browser through the whole app, with mocked answers from the
 * recovery service. The tests start from the state `failed` or a variation of it, pass the methods
 * they need to renderRecovery, and then follow the buttons by their visible English names.
 * Changing that wording means changing it here too. The last test checks the formatting of a
 * backup's size and time directly.
 */
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { DatabaseRecoveryState } from '#bridge/database-recovery'
import { renderApp } from '../../library/test-shell'
import type { DatabaseRecoveryService } from './database-recovery-service'
import { formatBackupSize, formatBackupTime } from './format-backup'

const failed: DatabaseRecoveryState = {
  status: 'failed',
  errorCode: 'DATABASE_MIGRATION_FAILED',
  failureStage: 'schema_migration',
  incidentId: 'incident',
  currentAppVersion: '1.4.0',
  currentTargetMigrationVersion: '48',
  backup: {
    id: 'backup',
    createdAt: '2024-12-24T08:00:00Z',
    migrationAppVersion: '1.3.2',
    targetMigrationVersion: '47',
    sizeBytes: 48_211_000,
  },
  canRestore: true,
  canRetry: true,
  canUseIsolatedDevelopmentData: false,
  isLost: false,
  workspaceFolder: null,
}

const button = (name: string) => page.getByRole('button', { name, exact: true })
const library = page.getByRole('heading', { name: 'Projects' })

/**
 * listProjects is returned so that a test can tell whether the library behind the gate was ever
 * asked for its projects.
 */
async function renderRecovery(answers: Partial<DatabaseRecoveryService>) {
  const listProjects = vi.fn(async () => [])
  await renderApp({ store: { listProjects }, databaseRecovery: answers })
  return { listProjects }
}

test('behind a broken database nothing of the interface begins', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  const getState = vi.fn(async () => failed)
  const retryAndRestart = vi.fn(() => Promise.reject(new Error('EIO')))
  const { listProjects } = await renderRecovery({ getState, retryAndRestart })
  // Set after the first render, so that the state read after the failed repair no longer allows a
  // retry. The screen then offers Quit in place of the repair and changes its title.
  getState.mockResolvedValue({ ...failed, errorCode: 'DATABASE_MIGRATION_RETRY_BLOCKED', canRetry: false })
  // The second click must not start a second repair, hence toHaveBeenCalledOnce below.
  await button('Repair and restart').dblClick()
  await expect.element(page.getByRole('alert')).toHaveTextContent('The repair did not succeed.')
  await expect.element(button('Quit')).toBeEnabled()
  await expect.element(page.getByRole('heading', { name: 'Your library can’t be opened' })).toBeVisible()
  expect(retryAndRestart).toHaveBeenCalledOnce()
  expect(listProjects).not.toHaveBeenCalled()
  log.mockRestore()
})

test('the backup comes back after a question, and then only quitting is left', async () => {
  const exit = vi.fn(async () => {})
  await renderRecovery({ getState: async () => failed, restore: async () => ({ ...failed, status: 'restored' }), exit })
  await button('More options').click()
  await button('Go back to the backup').click()
  const dialog = page.getByRole('alertdialog')
  await expect.element(dialog).toHaveTextContent('Open it with version 1.3.2 afterwards.')
  await dialog.getByRole('button', { name: 'Go back to the backup' }).click()
  await expect.element(page.getByRole('heading', { name: 'The backup is back' })).toBeVisible()
  await expect.element(button('Go back to the backup')).not.toBeInTheDocument()
  await button('Quit').click()
  // `exit` has resolved by now, yet the button stays disabled: a successful exit is not followed
  // by another offer.
  await expect.element(button('Quit')).toBeDisabled()
  expect(exit).toHaveBeenCalledOnce()
})

test('for a lost library both ways back are at hand, and neither asks first', async () => {
  const lost = { ...failed, errorCode: 'DATABASE_DAMAGED', canRetry: false, isLost: true, workspaceFolder: '/home/lan/Films' } as const
  // The first way fails and the second succeeds, which shows that a failure frees the buttons
  // again, while a success keeps them disabled.
  const [restore, startNewLibrary] = [vi.fn(() => Promise.reject(new Error('EIO'))), vi.fn(async () => {})]
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  await renderRecovery({ getState: async () => lost, restore, startNewLibrary })
  await expect.element(page.getByText('/home/lan/Films')).toBeVisible()
  await button('Go back to the backup').click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('That did not work.')
  await button('Make a new library').click()
  await expect.element(button('Quit')).toBeDisabled()
  expect([restore, startNewLibrary].map(({ mock }) => mock.calls.length)).toEqual([1, 1])
  log.mockRestore()
})

test('a page that finds a repair under way waits for its end', async () => {
  // The first answer says `repairing`, later ones `failed`. Nothing is clicked, so the page must
  // ask again by itself.
  const getState = vi.fn(async () => failed).mockResolvedValueOnce({ ...failed, status: 'repairing' })
  await renderRecovery({ getState })
  await expect.element(button('Repairing…')).toBeDisabled()
  await expect.element(button('Repair and restart')).toBeEnabled()
})

test('a question that failed can be asked again', async () => {
  const getState = vi.fn(async (): Promise<DatabaseRecoveryState> => ({ ...failed, status: 'healthy' }))
  getState.mockRejectedValueOnce(new Error('EIO'))
  await renderRecovery({ getState })
  await button('Check again').click()
  await expect.element(library).toBeVisible()
})

/**
 * The unit goes by the bytes before rounding: 999,999 is below a million and so reads 1000 KB, not
 * 1.0 MB. An empty file still shows 1 KB, and a size that can't be one becomes a dash.
 */
const sizes: [bytes: number, text: string][] = [
  [0, '1 KB'],
  [999_999, '1000 KB'],
  [1_000_000, '1.0 MB'],
  [-1, '—'],
  [Number.NaN, '—'],
]
test('the size and time of a backup are always readable', () => {
  for (const [bytes, text] of sizes) expect(formatBackupSize(bytes)).toBe(text)
  expect(formatBackupTime('yesterday', 'en')).toBe('yesterday')
})

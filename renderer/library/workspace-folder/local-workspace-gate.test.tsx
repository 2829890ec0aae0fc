/*
 * Runs the app shell with a stubbed store and checks how a project view and the settings behave as
 * the workspace folder's state changes. The tests feed states in through a captured listener, then
 * look at the page for covers, notices, dialogs and typed text. Actions that reach the store are
 * mocks whose resolved or rejected values stand for the outcome. The order of pushes matters in
 * the tests of notices, because the provider remembers which obstacle it has already told.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { LocalWorkspaceState } from '#bridge/local-store/workspace-folder'
import { appToast } from '../../foundation/toasts'
import type { LocalStore } from '../local-store'
import type { InterfaceParts } from '../interface-parts'
import { folderState, renderApp } from '../test-shell'

/**
 * The project is a textarea because the gate guards textareas and editable elements, while the
 * settings are a plain input, which it lets through.
 */
const parts: Partial<InterfaceParts> = {
  Project: () => <textarea aria-label="Story" style={{ margin: 100 }} />,
  Settings: () => <input aria-label="Server" style={{ margin: 100 }} />,
}

/**
 * Starts the app with one folder state and returns push for later ones. Only the given fields go
 * into folderState, not those of earlier pushes, so the tests repeat rootPath each time. The store
 * argument is spread last and replaces the defaults.
 */
async function renderWithFolder(state: Partial<LocalWorkspaceState>, store: Partial<LocalStore> = {}) {
  let push: (state: LocalWorkspaceState) => void = () => {}
  const app = await renderApp({
    projects: ['Rain'],
    activeProject: 'Rain',
    parts,
    store: {
      getLocalWorkspaceFolder: async () => folderState(state),
      onLocalWorkspaceFolderDidChange: (listener) => {
        push = listener
        return () => {}
      },
      ...store,
    },
  })
  // Reads the variable when it is called, so it reaches the listener registered during rendering
  // and not the empty function it started with.
  return { ...app, push: (next: Partial<LocalWorkspaceState>) => push(folderState(next)) }
}

const story = page.getByRole('textbox', { name: 'Story' })
const dialog = page.getByRole('alertdialog')

test('nobody types what can not be kept', async () => {
  const { push } = await renderWithFolder({ status: 'not_configured', writable: false })
  await story.click()
  await expect.element(dialog).toHaveTextContent('Where should your work be kept?')
  // The gate blurs the textarea as soon as it gets focus, so keystrokes have nowhere to go while
  // the dialog asks for a folder.
  expect(document.activeElement?.tagName).not.toBe('TEXTAREA')
  push({})
  await expect.element(dialog).not.toBeInTheDocument()
  await story.fill('It rained.')
  await expect.element(story).toHaveValue('It rained.')
})

test('everything can be written in a plain browser, which has no workspace folder', async () => {
  // No folder state is set up here. The gate holds back typing only when there is a state that
  // says it isn't writable.
  await renderApp({ projects: ['Rain'], activeProject: 'Rain', parts })
  await story.fill('It rained.')
  await expect.element(story).toHaveValue('It rained.')
})

test('settings keep what was typed while the folder is being read, and show without it', async () => {
  const { push } = await renderWithFolder({})
  await page.getByRole('button', { name: 'Settings' }).click()
  const server = page.getByRole('textbox', { name: 'Server' })
  await server.fill('proxy')
  // A percent of 120 lies out of range on purpose: the cover clamps it, so the progress bar must
  // report 100.
  push({ initializing: true, initializationProgress: { phase: 'scanning_local', percent: 120, completed: null, total: null } })
  await expect.element(page.getByRole('progressbar')).toHaveAttribute('aria-valuenow', '100')
  // The input is still mounted, but its hidden wrapper takes it out of the accessibility tree, so
  // a search by role finds nothing. That is why the typed value is there again in the next step.
  await expect.element(server).not.toBeInTheDocument()
  push({ status: 'unavailable', writable: false })
  await expect.element(server).toHaveValue('proxy')
})

test('a missing folder says why or what to do, and another one brings the view back', async () => {
  const chooseLocalWorkspaceFolder = vi.fn<LocalStore['chooseLocalWorkspaceFolder']>()
  // Without a message there is no code to look up, so the screen falls back to its general advice.
  // The next push carries a code and gets its own text.
  const { push } = await renderWithFolder({ status: 'unavailable', writable: false, message: null }, { chooseLocalWorkspaceFolder })
  await expect.element(page.getByText('Connect its drive')).toBeVisible()
  push({ status: 'unavailable', writable: false, message: '[WORKSPACE_STORAGE_FULL]' })
  await expect.element(page.getByText('The drive is full.')).toBeVisible()
  const choose = page.getByRole('button', { name: 'Choose another folder' })
  // The first choice fails and the later ones succeed, so one button covers both the error toast
  // and the way back. No push follows the second click: the state that the choice resolves to is
  // enough to show the project.
  chooseLocalWorkspaceFolder.mockRejectedValueOnce(new Error('[WORKSPACE_READ_ONLY]')).mockResolvedValue(folderState())
  await choose.click()
  await expect.element(page.getByText('This folder is read-only.')).toBeVisible()
  await choose.click()
  await expect.element(story).toBeVisible()
})

// Each row gives a name, the raw message and a part of the text users read. The second message
// holds both the storage code and the database's own words, and the latter must win, or users
// would clear the wrong drive.
test.each([
  ['the folder’s drive is full', '[WORKSPACE_STORAGE_FULL] write', 'The drive of “/films” is full.'],
  ['the drive with the program’s data is full', '[WORKSPACE_STORAGE_FULL] database or disk is full', 'this program’s own data is full'],
  ['a project’s folder was copied', 'Duplicate Workspace entity identity; both directories retained: project:1', '“/films” holds a copy'],
  [
    'a row of a storyboard’s workbook was moved with its number',
    'invalid_shot_number (row 4: 2): /films/local/Rain.project/Plan.storyboard.xlsx',
    'What was changed in “Plan.storyboard.xlsx” isn’t in the storyboard yet. Row 4: the shot number “2” doesn’t follow',
  ],
  [
    'a workbook is open elsewhere',
    '[WORKSPACE_FILE_HELD] F:\\Filme\\Plan.storyboard.xlsx',
    '“Plan.storyboard.xlsx” is open in another program.',
  ],
])('the open project says that %s for as long as it is so', async (_, message, text) => {
  const { push } = await renderWithFolder({ rootPath: '/films' })
  // The status error leaves the project mounted, unlike unavailable or conflict, so the story can
  // still be filled while the notice stands.
  push({ rootPath: '/films', status: 'error', message })
  const notice = page.getByText(text)
  await expect.element(notice).toBeVisible()
  await story.fill('It rained.')
  push({ rootPath: '/films', status: 'ready' })
  await expect.element(notice).not.toBeInTheDocument()
})

test('a notice of a full drive that was put aside comes back when the user scans again, and not with each try of the studio’s', async () => {
  // Uses push before its declaration below, which works because the mock runs only after the click
  // on the notice's button, when push has long been assigned.
  const full = { rootPath: '/films', status: 'error', message: '[WORKSPACE_STORAGE_FULL] write' } as const
  const again = vi.fn<LocalStore['rescanLocalWorkspaceFolder']>(async () => {
    push({ ...full, status: 'scanning' })
    return folderState(full)
  })
  const { push } = await renderWithFolder({ rootPath: '/films' }, { rescanLocalWorkspaceFolder: again })
  push(full)
  const notice = page.getByText('The drive of “/films” is full.')
  await expect.element(notice).toBeVisible()
  appToast.dismiss('workspace-folder-obstacle')
  await expect.element(notice).not.toBeInTheDocument()
  // One round of the studio's own retry: scanning removes the obstacle without reaching ready,
  // then the same obstacle returns. Since its id was already told, no second notice may appear.
  push({ ...full, status: 'scanning' })
  await expect.element(story).toBeVisible()
  push(full)
  await story.fill('It rained.')
  // A later toast that is visible shows that toasts had time to appear, so the missing notice in
  // the check below isn't just a slow one.
  appToast.info('Later')
  await expect.element(page.getByText('Later')).toBeVisible()
  expect(notice.query()).toBeNull()
  // Another obstacle has another id and is told even though the first was put aside. Its notice
  // supplies the button that scans again.
  push({ ...full, message: '[WORKSPACE_READ_ONLY] write' })
  await page.getByRole('button', { name: 'Scan again' }).click()
  await expect.element(notice).toBeVisible()
})

test('a folder that takes long to fill is told once, and the user can go on', async () => {
  const { push } = await renderWithFolder({ rootPath: '/films' })
  // Progress without a covering start leaves the project usable. The provider waits 8000 ms before
  // it explains, so the text is filled in first and must still be there afterwards.
  push({ rootPath: '/films', initializationProgress: { phase: 'scanning_local', percent: 10, completed: null, total: null } })
  await story.fill('It rained.')
  await expect.element(page.getByText('Many files are being brought in line with “/films”.')).toBeVisible()
  await expect.element(story).toHaveValue('It rained.')
})

test('of two versions the chosen one is kept, after a second look', async () => {
  // Only the number of projects differs between the two sides, 4 against 3, so “Projects: 4” can
  // come from the studio's row alone.
  const counts = (projectCount: number) => ({ projectCount, worldCount: 1, nodeCount: 9, worldAssetCount: 2 })
  const resolveLocalWorkspaceConflict = vi.fn<LocalStore['resolveLocalWorkspaceConflict']>()
  const revealLocalWorkspaceRecovery = vi.fn<LocalStore['revealLocalWorkspaceRecovery']>().mockResolvedValue()
  await renderWithFolder(
    { status: 'conflict', writable: false, conflict: { contents: { client: counts(4), filesystem: counts(3) } } },
    { resolveLocalWorkspaceConflict, revealLocalWorkspaceRecovery },
  )
  await expect.element(dialog).toHaveTextContent('Projects: 4')
  // Escape must not close the dialog; the click on Close right after it would fail if it did.
  await userEvent.keyboard('{Escape}')
  await dialog.getByRole('button', { name: 'Close' }).click()
  await page.getByRole('button', { name: 'Compare versions' }).click()

  const [studio, folder] = ['Keep the studio’s version', 'Keep the folder’s version'].map((name) => dialog.getByRole('radio', { name }))
  await studio!.click()
  // The studio's version is the first of two options, so the arrow up wraps round to the last one
  // and selects it too.
  await userEvent.keyboard('{ArrowUp}')
  await expect.element(folder!).toHaveFocus()
  await expect.element(folder!).toBeChecked()
  await dialog.getByRole('button', { name: 'Confirm' }).click()
  // The second look lists just the side that will be kept, here the folder with 3 projects, and
  // nothing has been sent to the store yet.
  await expect.element(dialog).not.toHaveTextContent('Projects: 4')
  expect(resolveLocalWorkspaceConflict).not.toHaveBeenCalled()

  // After the first attempt fails the dialog stays on its second step, so the same button can be
  // pressed again. The second attempt resolves to a state without the conflict, which closes the
  // dialog.
  resolveLocalWorkspaceConflict.mockRejectedValueOnce(new Error('[WORKSPACE_CONTENT_CHANGED]')).mockResolvedValue(folderState())
  const keep = dialog.getByRole('button', { name: 'Keep the folder’s version' })
  await keep.click()
  await expect.element(page.getByText('The content changed meanwhile.')).toBeVisible()
  await keep.click()
  await expect.element(dialog).not.toBeInTheDocument()
  expect(resolveLocalWorkspaceConflict).toHaveBeenLastCalledWith('use_filesystem')
  await page.getByRole('button', { name: 'Show backups' }).click()
  expect(revealLocalWorkspaceRecovery).toHaveBeenCalled()
})

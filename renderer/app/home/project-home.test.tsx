/*
 * Tests the home page in a real browser: renaming, deleting, exporting and importing, and what the
 * user sees when one of these fails. Each test renders the page through renderHome with named
 * projects and worlds, and replaces single store functions where it needs a failure, a delay or a
 * record of the calls. Actions go through cards, menus, dialogs and keys as a user would do them.
 * Where something changes behind the page's back, the test invalidates the queries so that the
 * lists are read again.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { getProjectHistorySession } from '#interface-rules/canvas/project-history'
import { deleted } from '../../library/test-shell'
import { numbered, renderHome } from './test-home'
import { queryClient } from '../../library/query-cache'

/**
 * The exact match keeps a name from also finding other buttons whose names merely contain it.
 */
const card = (name: string) => page.getByRole('button', { name, exact: true })
/**
 * Control makes the click select the card instead of opening it. The fixed position hits the same
 * spot each time and not the centre of the card.
 */
const press = (name: string) => card(name).click({ modifiers: ['Control'], position: { x: 40, y: 100 } })

/**
 * Opens the context menu of a card with the right button and picks an entry from it.
 */
async function choose(name: string, item: string) {
  await card(name).click({ button: 'right', position: { x: 40, y: 100 } })
  await page.getByRole('menuitem', { name: item }).click()
}

test('a project gets another name, unless that is taken', async () => {
  const { screen } = await renderHome({ projects: ['Rain', 'Dawn'] })
  await choose('Rain', 'Rename')
  const field = screen.getByRole('textbox', { name: 'Rename' })
  // The keyboard types into whatever has the focus, so the test has to wait for the field to get
  // it.
  await expect.element(field).toHaveFocus()
  // Full-width capitals, which must count as the same name as 'Dawn'. The check therefore has to
  // even out both the width and the case of letters.
  await userEvent.keyboard('ＤＡＷＮ{Enter}')
  await expect.element(screen.getByText('That name is taken. Choose another one.')).toBeVisible()
  // The refused name leaves the field open, so the same field takes the next attempt.
  await field.fill('Storm')
  await userEvent.keyboard('{Enter}')
  await expect.element(card('Storm')).toBeVisible()
  await expect.element(card('Rain')).not.toBeInTheDocument()
})

test('what is selected is deleted after one question for the projects and one for the worlds', async () => {
  const { screen } = await renderHome({ projects: numbered('Film', 3), worlds: numbered('World', 2) })
  // 'Film 3' and 'World 2' stay unselected. The check on 'Film 3' at the end shows that the
  // deletion keeps to the selection.
  for (const name of ['Film 1', 'Film 2', 'World 1']) await press(name)
  await userEvent.keyboard('{Delete}')
  const dialog = screen.getByRole('alertdialog')
  await expect.element(dialog).toHaveTextContent('You find them in the recycle bin.')
  await dialog.getByRole('button', { name: 'Delete' }).click()
  // The dialog now asks about the worlds. Waiting for this text keeps the next click from landing
  // while the question about the projects is still there.
  await expect.element(dialog).toHaveTextContent('Selected Worlds: 1.')
  await dialog.getByRole('button', { name: 'Delete' }).click()
  await expect.element(dialog).not.toBeInTheDocument()
  await expect.element(card('Film 3')).toBeVisible()
  // Checked after both answers, since each question covers just its own kind.
  for (const name of ['Film 1', 'Film 2', 'World 1']) await expect.element(card(name)).not.toBeInTheDocument()
})

test('a double click on the deletion of projects leaves the worlds selected with them', async () => {
  const { screen } = await renderHome({ projects: ['Film 1'], worlds: ['World 1'] })
  // Selects everything with Control+A and asks for the deletion, so both kinds are in one
  // selection.
  await userEvent.keyboard('{Control>}a{/Control}{Delete}')
  const dialog = screen.getByRole('alertdialog')
  const button = dialog.getByRole('button', { name: 'Delete' })
  await button.click()
  await expect.element(dialog).toHaveTextContent('Selected Worlds: 1.')
  // With the second question the focus is on Cancel, so a stray Enter would not delete the worlds.
  await expect.element(dialog.getByRole('button', { name: 'Cancel' })).toHaveFocus()
  // Plays the second half of a double click. A detail of 2 is how the browser marks it, and the
  // event is dispatched straight at the button, which by now belongs to the question about the
  // worlds.
  button.element().dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true, detail: 2 }))
  await dialog.getByRole('button', { name: 'Cancel' }).click()
  // The world is still there, so the late click did not count as an answer to the second question.
  await expect.element(card('World 1')).toBeVisible()
})

test('a project that can not be deleted stays, and the user hears of it', async () => {
  // Gets its real function when deleteProject is called. It may therefore be called only after the
  // deletion has begun, which the wait for data-loading makes sure of.
  let refuse = () => {}
  const deleteProject = () =>
    new Promise<never>((_, reject) => (refuse = () => reject(new Error("EBUSY: resource busy or locked, rename 'Rain' -> 'bin'"))))
  const { screen } = await renderHome({ projects: ['Rain'], store: { deleteProject } })
  await choose('Rain', 'Delete project')
  const button = screen.getByRole('alertdialog').getByRole('button', { name: 'Delete' })
  await button.click()
  // A large one takes a while.
  await expect.element(button).toHaveAttribute('data-loading')
  refuse()
  await expect.element(screen.getByText('The project could not be deleted')).toBeVisible()
  // The raw EBUSY text is turned into words that a user can understand.
  await expect.element(screen.getByText('in use by another program')).toBeVisible()
  await expect.element(screen.getByRole('alertdialog')).not.toBeInTheDocument()
  await expect.element(card('Rain')).toBeVisible()
})

test('after a failure in the middle, the library shows what is left', async () => {
  // Keeps track of what is left in the store. Ids and names are the same here, so 'Film 2' serves
  // as both.
  const stored = new Set(numbered('Film', 3))
  const { screen } = await renderHome({
    projects: [...stored],
    store: {
      // Fails for the second of three, so one deletion has gone through by the time the error
      // comes.
      deleteProject: async (id) => {
        if (id === 'Film 2') throw new Error('Disk full')
        stored.delete(id)
        return deleted(id)
      },
    },
  })
  // The former function is kept in a constant first. If the replacement looked it up on the store,
  // it would call itself without end.
  const listProjects = window.tovan!.localStore.listProjects
  // Makes the listing leave out what the deletion has removed, so that a new read shows the state
  // in the middle.
  Object.assign(window.tovan!.localStore, {
    listProjects: async () => (await listProjects()).filter(({ id }: { id: string }) => stored.has(id)),
  })
  await userEvent.keyboard('{Control>}a{/Control}{Delete}')
  await screen.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click()
  await expect.element(screen.getByText('The projects could not be deleted')).toBeVisible()
  // Three were selected and 'Film 1' is gone, so the question that remains is about two.
  await expect.element(screen.getByRole('alertdialog')).toHaveTextContent('Selected projects: 2.')
  await screen.getByRole('button', { name: 'Cancel' }).click()
  await expect.element(card('Film 2')).toBeVisible()
  await expect.element(card('Film 1')).not.toBeInTheDocument()
})

test('the question about a project that is deleted elsewhere meanwhile can still be answered', async () => {
  const { screen } = await renderHome({ projects: ['Rain', 'Dawn'] })
  await press('Rain')
  await userEvent.keyboard('{Delete}')
  const dialog = screen.getByRole('alertdialog')
  await expect.element(dialog).toBeVisible()
  // Deletes in the store directly, past the page, as another window might do while the question is
  // open.
  await window.tovan?.localStore.deleteProject('Rain')
  // The page knows nothing of that deletion until its queries are read again.
  await queryClient.invalidateQueries()
  await expect.element(screen.getByText('Rain', { exact: true })).not.toBeInTheDocument()
  // The answer now concerns a project that no longer exists. It must still close the dialog and
  // leave 'Dawn' alone.
  await dialog.getByRole('button', { name: 'Delete' }).click()
  await expect.element(dialog).not.toBeInTheDocument()
  await expect.element(card('Dawn')).toBeVisible()
})

test('cancelling one save dialog ends the export of a selection', async () => {
  // The first export returns a result, and the second returns null, which is what a cancelled save
  // dialog gives.
  const exportProjectPackage = vi.fn().mockResolvedValueOnce({ missingBlobHashes: [] }).mockResolvedValueOnce(null)
  const exportWorldPackage = vi.fn()
  const { screen } = await renderHome({
    projects: numbered('Film', 3),
    worlds: ['World 1'],
    store: { exportProjectPackage, exportWorldPackage },
  })
  await userEvent.keyboard('{Control>}a{/Control}')
  const button = screen.getByRole('button', { name: 'Export' })
  await button.click()
  await vi.waitFor(() => expect(exportProjectPackage).toHaveBeenCalledTimes(2))
  // The button is enabled again once the whole run is over. Without this wait, the check that no
  // world was exported could pass merely because it came too early.
  await expect.element(button).toBeEnabled()
  expect(exportWorldPackage).not.toHaveBeenCalled()
  // Three projects and one world: the selection survives the cancelled export.
  await expect.element(screen.getByText('4 selected')).toBeVisible()
})

test('an export that takes its time says so until it is done', async () => {
  // Replaced by the resolver of the promise when the export starts. The test can then hold the
  // export open for as long as it needs.
  let done = (_result: null) => {}
  const exportProjectPackage = () => new Promise<null>((resolve) => (done = resolve))
  const { screen } = await renderHome({ projects: ['Rain'], store: { exportProjectPackage } })
  await choose('Rain', 'Export project')
  await expect.element(screen.getByText('Exporting…')).toBeVisible()
  // Null is the result of a cancelled dialog, and the notice has to go away for that too.
  done(null)
  await expect.element(screen.getByText('Exporting…')).not.toBeInTheDocument()
})

/**
 * What the store reports about a chosen package. Tests add worldConflict, and may override
 * projectConflict to have no question asked.
 */
const found = { selectionId: 's1', sourceProjectId: 'Rain', projectName: 'Rain', embeddedWorldId: 'w', projectConflict: true }
/**
 * Five hashes, so that the result has more than it lists: the tests expect the number 5 and the
 * words 'and 2 more', which leaves three that are named.
 */
const imported = {
  projectId: 'Rain',
  projectName: 'Rain',
  importedBlobCount: 2,
  missingBlobHashes: ['a', 'b', 'c', 'd', 'e'],
  projectImportMode: 'replace',
}

/**
 * Each answer with the modes it has to send. In the last case no world is in the way, so its mode
 * is 'replace' although the project is imported as a copy.
 */
const answers = [
  { worldConflict: true, answer: 'Import as a copy', modes: { projectMode: 'duplicate', worldMode: 'duplicate' } },
  { worldConflict: true, answer: 'Replace the project, merge the World', modes: { projectMode: 'replace', worldMode: 'merge' } },
  { worldConflict: false, answer: 'Import as a copy', modes: { projectMode: 'duplicate', worldMode: 'replace' } },
]
for (const { worldConflict, answer, modes } of answers) {
  test(`"${answer}" for a project that is there already, ${worldConflict ? 'with' : 'without'} its World`, async () => {
    const importProjectPackage = vi.fn().mockResolvedValue(imported)
    const selectProjectPackage = async () => ({ ...found, worldConflict })
    const discardProjectPackageImportSelection = async () => {}
    // The document that the project has before the import. Replacing the project must hand it to
    // the history.
    const getCanvasDocument = async () => ({ id: 'own' })
    const store = { selectProjectPackage, importProjectPackage, discardProjectPackageImportSelection, getCanvasDocument }
    const { screen } = await renderHome({ store })
    // The session is found by project id and these cases share one id, so a document left by an
    // earlier case would otherwise be taken for the result of this one.
    getProjectHistorySession(imported.projectId).replaced = undefined
    await screen.getByRole('button', { name: 'Import project' }).click()
    await screen.getByRole('button', { name: answer }).click()
    const result = screen.getByRole('alertdialog', { name: 'Project imported, with media missing' })
    await expect.element(result).toHaveTextContent('Media files that could not be found: 5')
    await expect.element(result).toHaveTextContent('and 2 more')
    // Comparing the whole list of calls also proves that there was exactly one import.
    expect(importProjectPackage.mock.calls).toEqual([['s1', modes]])
    // With 'replace', the former document is kept in the history session. A copy overwrites
    // nothing, so nothing is kept.
    expect(getProjectHistorySession(imported.projectId).replaced?.document).toEqual(
      modes.projectMode === 'replace' ? { id: 'own' } : undefined,
    )
  })
}

for (const projectConflict of [true, false]) {
  test(`an import tells how far it is, ${projectConflict ? 'in the question that it answers' : 'in a notice'}`, async () => {
    type Progress = { selectionId: string; share: number }
    // Both get their real functions from the store below: tell when the page subscribes to the
    // progress, done when the import starts.
    let [tell, done] = [(_progress: Progress) => {}, (_result: never) => {}]
    const store = {
      selectProjectPackage: async () => ({ ...found, projectConflict, worldConflict: false }),
      importProjectPackage: () => new Promise<never>((resolve) => (done = resolve)),
      discardProjectPackageImportSelection: async () => {},
      onProjectPackageImportProgress: (listener: typeof tell) => ((tell = listener), () => {}),
    }
    const { screen } = await renderHome({ store })
    await screen.getByRole('button', { name: 'Import project' }).click()
    // Without a conflict no question comes up, and the import starts right after the selection.
    if (projectConflict) await screen.getByRole('button', { name: 'Import as a copy' }).click()
    const place = projectConflict ? screen.getByRole('alertdialog') : screen.getByRole('listitem')
    await expect.element(place.getByText('Importing, 0%')).toBeVisible()
    // Progress of another selection must be ignored. If it counted, 90% would be shown for a
    // package that this page isn't importing.
    tell({ selectionId: 'another', share: 0.9 })
    // A share of 0.42 is shown as 42%.
    tell({ selectionId: 's1', share: 0.42 })
    await expect.element(place.getByText('Importing, 42%')).toBeVisible()
    // At a share of 1 the import itself has not resolved yet, so the text changes from a
    // percentage to the setting up.
    tell({ selectionId: 's1', share: 1 })
    await expect.element(place.getByText('Setting up the project…')).toBeVisible()
    // The type never lets the resolver fit any result type, hence the cast.
    done(imported as never)
    await expect.element(screen.getByText('Setting up the project…')).not.toBeInTheDocument()
  })
}

test('a package that the user decides against is let go', async () => {
  const discardProjectPackageImportSelection = vi.fn(async () => {})
  const selectProjectPackage = async () => ({ ...found, worldConflict: false })
  const { screen } = await renderHome({ store: { selectProjectPackage, discardProjectPackageImportSelection } })
  await screen.getByRole('button', { name: 'Import project' }).click()
  await screen.getByRole('button', { name: 'Cancel' }).click()
  // The call follows the click with a delay, so the test waits for it. The list must hold one
  // call, with the id of the selection that was cancelled.
  await vi.waitFor(() => expect(discardProjectPackageImportSelection.mock.calls).toEqual([['s1']]))
})

test('a question about a package that has become outdated ends, and the user is asked for the file again', async () => {
  // The import itself refuses, since it is at this point that the package turns out to have
  // changed after it was chosen.
  const importProjectPackage = () => Promise.reject(new Error('Project package or local conflicts changed. Select the file again.'))
  const selectProjectPackage = async () => ({ ...found, worldConflict: false })
  const discardProjectPackageImportSelection = async () => {}
  const { screen } = await renderHome({ store: { selectProjectPackage, importProjectPackage, discardProjectPackageImportSelection } })
  await screen.getByRole('button', { name: 'Import project' }).click()
  await screen.getByRole('button', { name: 'Import as a copy' }).click()
  await expect.element(screen.getByText('Choose the file again.')).toBeVisible()
  // The question can't be answered any more, so it has to close and not wait for another try.
  await expect.element(screen.getByRole('alertdialog')).not.toBeInTheDocument()
})

test('a sample that could not be added says why, unless the folder has its own notice', async () => {
  const createStarterProject = vi.fn()
  // The two failures are used up in order: the first click meets the missing write access, the
  // second the missing file.
  createStarterProject.mockRejectedValueOnce(new Error('WORKSPACE_WRITE_REQUIRED'))
  createStarterProject.mockRejectedValueOnce(new Error("ENOENT: no such file or directory, open 'sample'"))
  const { screen } = await renderHome({ store: { createStarterProject } })
  const sample = screen.getByRole('button', { name: 'Add to library · The Lamp at Moon Harbour' })
  await sample.click()
  await vi.waitFor(() => expect(createStarterProject).toHaveBeenCalledTimes(1))
  // The label is back, so the first failure has been dealt with and the check for an alert doesn't
  // come too early.
  await expect.element(screen.getByText('Add to library')).toBeVisible()
  await expect.element(screen.getByRole('alert')).not.toBeInTheDocument()
  await sample.click()
  // The reason is shown when the pointer rests on the alert.
  await screen.getByRole('alert').hover()
  await expect.element(screen.getByText('A file or its folder is no longer there.').first()).toBeVisible()
})

test('a list that could not be read says so instead of looking empty, and is read again', async () => {
  // The rejection goes before the default implementation and is used once. The first read fails,
  // and later ones give an empty list.
  const listProjects = vi.fn(async () => []).mockRejectedValueOnce(new Error('database is locked'))
  const { screen } = await renderHome({ section: 'projects', store: { listProjects } })
  await expect.element(screen.getByRole('alert')).toHaveTextContent('Your projects could not be read.')
  // Retrying has to lead to a second read, which succeeds and brings the normal heading back.
  await screen.getByRole('button', { name: /again|Retry/ }).click()
  await expect.element(screen.getByRole('heading', { name: /projects/i })).toBeVisible()
})

test('a name that is being typed survives when its card moves to another row', async () => {
  // Deleting an earlier film moves the later ones up by a place. If the cards follow 'create' in
  // the order of their numbers, in four columns, 'Film 4' goes from the start of the second row to
  // the end of the first.
  const { screen } = await renderHome({ projects: numbered('Film', 8), section: 'projects' })
  await choose('Film 4', 'Rename')
  const field = screen.getByRole('textbox', { name: 'Rename' })
  await field.fill('Storm')
  await window.tovan?.localStore.deleteProject('Film 1')
  await queryClient.invalidateQueries()
  await expect.element(card('Film 1')).not.toBeInTheDocument()
  // Typed text lives in the field until it is confirmed. If the move mounted the card anew,
  // 'Storm' would be lost.
  await expect.element(field).toHaveValue('Storm')
})

import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { AccountUser, AuthState } from '#bridge/auth'
import { projectQueryKeys } from '../../library/projects/project-query-keys'
import { deleteStoredProject } from '../../library/projects/stored-projects'
import { queryClient } from '../../library/query-cache'
import type { AccountService } from '../../library/account/account-service'
import type { InterfaceParts } from '../../library/interface-parts'
import { folderState, renderApp } from '../../library/test-shell'

/**
 * Pages reduced to a heading that identifies them and a button for onBack, so that what is tested
 * is the navigation and not their content.
 */
const parts: Partial<InterfaceParts> = {
  Project: ({ project, onBack }) => (
    <main style={{ marginLeft: 100 }}>
      <h1>Canvas of {project.name}</h1>
      <button type="button" onClick={onBack}>
        Leave
      </button>
    </main>
  ),
  Settings: ({ onBack }) => (
    <main style={{ marginLeft: 100 }}>
      <h1>Settings page</h1>
      <button type="button" onClick={onBack}>
        Leave
      </button>
    </main>
  ),
}

/**
 * Exact, because a button whose longer name merely contains the word would match as well.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })
const heading = (name: string) => page.getByRole('heading', { name })

test('the way back leads over every place, and the logo forgets it', async () => {
  const { activeProject } = await renderApp({ projects: ['Rain', 'Dawn'], parts })
  await button('Dawn').click()
  await expect.element(heading('Canvas of Dawn')).toBeVisible()
  // Polled, since the view changes at once while the store learns of the project through a
  // mutation.
  await expect.poll(activeProject).toBe('Dawn')
  await expect.element(button('Projects')).toHaveAttribute('aria-current', 'page')
  await button('Settings').click()
  await button('Recycle bin').click()
  // The way so far is library, Dawn, settings, recycle bin. Back takes off the settings, and Leave
  // after it takes off Dawn.
  await button('Back').click()
  await expect.element(heading('Settings page')).toBeVisible()
  await button('Leave').click()
  await expect.element(heading('Canvas of Dawn')).toBeVisible()
  await button('Home').click()
  // Leaving for the library also clears the active project in the store.
  await expect.poll(activeProject).toBe(null)
  await button('Projects').click()
  await button('Back').click()
  await expect.element(heading('Worlds')).toBeVisible()
})

test('the way back to a deleted project ends in the project library', async () => {
  const { stored } = await renderApp({ projects: ['Rain', 'Dawn'], parts })
  await button('Dawn').click()
  await button('Settings').click()
  // Takes out Dawn, the second of the two, while the settings are shown. The way back still holds
  // its location.
  stored.splice(1, 1)
  await queryClient.invalidateQueries()
  await button('Leave').click()
  await expect.element(heading('Projects')).toBeVisible()
  // The library's start shows a Worlds heading, the project section does not. This tells the two
  // apart.
  await expect.element(heading('Worlds')).not.toBeInTheDocument()
})

test('a new session begins with the project opened last, a reload with the last view', async () => {
  const { screen, reload } = await renderApp({ projects: ['Rain', 'Dawn'], activeProject: 'Dawn', parts })
  // No view is stored yet, so the store's active project decides.
  await expect.element(heading('Canvas of Dawn')).toBeVisible()
  await button('Settings').click()
  // The view in sessionStorage survives this, the list of earlier locations does not.
  await screen.unmount()
  await reload()
  await expect.element(heading('Settings page')).toBeVisible()
  // Nothing lies behind it any more.
  await button('Leave').click()
  // With no earlier location, going back falls to home.
  await expect.element(heading('Worlds')).toBeVisible()
})

test('a session that ends takes its projects out of reach, which is no deletion', async () => {
  const user = { id: 'mei', username: 'mei', displayName: 'Mei' } as AccountUser
  // getState reads this variable at each call, so assigning it later is enough to end the session.
  let state: AuthState = { status: 'authenticated', source: 'account_session', user }
  const getState = vi.fn(async () => state)
  const auth: Partial<AccountService> = { getState, onStateChanged: () => () => {}, onRequired: () => () => {} }
  const { stored } = await renderApp({ projects: ['Rain', 'Dusk'], parts, auth })
  await button('Dusk').click()
  await expect.element(heading('Canvas of Dusk')).toBeVisible()
  state = { status: 'anonymous' }
  // Earlier calls are dropped, so that the count below covers only those made after the session
  // ended.
  getState.mockClear()
  stored.pop()
  await queryClient.invalidateQueries()
  await expect.element(heading('Canvas of Dusk')).not.toBeInTheDocument()
  // The notice asks for the account before it speaks. Waiting for that call keeps the last check
  // from passing merely because it came too early.
  await expect.poll(() => getState.mock.calls.length).toBeGreaterThan(0)
  await button('Rain').click()
  await expect.element(heading('Canvas of Rain')).toBeVisible()
  expect(page.getByText('“Dusk” was deleted').query()).toBeNull()
})

test('who works in a project is told when it is deleted elsewhere, but not when they delete it', async () => {
  const { stored } = await renderApp({ projects: ['Rain', 'Dawn'], parts })
  // Serves both cases: behind deleteStoredProject it is the user's own deletion, called directly
  // it is one from elsewhere.
  const remove = async (id: string) => {
    stored.splice(
      stored.findIndex((project) => project.id === id),
      1,
    )
    await queryClient.invalidateQueries()
  }
  Object.assign(window.tovan!.localStore, { deleteProject: remove })
  const notice = page.getByText('was deleted or moved outside this window')
  await button('Rain').click()
  await expect.element(heading('Canvas of Rain')).toBeVisible()
  // Goes through the app's own function, so the project counts as deleted here and no notice may
  // follow.
  await deleteStoredProject({ id: 'Rain' })
  await button('Dawn').click()
  await expect.element(heading('Canvas of Dawn')).toBeVisible()
  expect(notice.query()).toBeNull()
  // The same removal without that function, while Dawn is open, has to bring up the notice.
  await remove('Dawn')
  await expect.element(page.getByText('“Dawn” was deleted or moved outside this window.')).toBeVisible()
  await button('Close').click()
  await expect.element(notice).not.toBeInTheDocument()
})

test('who signs in on a new computer is asked for the folder that their projects come into', async () => {
  const user = { id: 'mei', username: 'mei', displayName: 'Mei' } as AccountUser
  const getState = async (): Promise<AuthState> => ({ status: 'authenticated', source: 'account_session', user })
  const auth: Partial<AccountService> = { getState, onStateChanged: () => () => {}, onRequired: () => () => {} }
  const chooseLocalWorkspaceFolder = vi.fn(async () => folderState())
  // The folder starts out unset, which is what brings up the question. The choice then answers
  // with the default folder state.
  const getLocalWorkspaceFolder = async () => folderState({ rootPath: null, status: 'not_configured', writable: false })
  await renderApp({ parts, auth, store: { getLocalWorkspaceFolder, chooseLocalWorkspaceFolder } })
  await button('Choose a folder').click()
  await expect.element(button('Choose a folder')).not.toBeInTheDocument()
  expect(chooseLocalWorkspaceFolder).toHaveBeenCalledOnce()
})

test('a project that becomes the active one in the library, such as an imported one, waits there', async () => {
  await renderApp({ projects: ['Rain'], parts })
  await expect.element(button('Rain')).toBeVisible()
  // The app has already settled on the library by now, as no project was active at the start.
  await window.tovan!.localStore.setActiveProjectId('Rain')
  await queryClient.invalidateQueries()
  // Shows that the new active id has reached the app. Otherwise the button below could still be
  // there only because nothing had been refreshed.
  expect(queryClient.getQueryData(projectQueryKeys.state)).toMatchObject({ activeProjectId: 'Rain' })
  await expect.element(button('Rain')).toBeVisible()
})

test('a new project opens at once, and one press makes one', async () => {
  const { stored } = await renderApp({ projects: ['Rain'], parts })
  // Two clicks in quick succession must create one project: Rain and the new one make two.
  await button('New project').dblClick()
  await expect.element(heading('Canvas of Untitled project 1')).toBeVisible()
  expect(stored).toHaveLength(2)
})

test('whoever signs in stays where they were, wherever their account was last', async () => {
  // Does nothing until the app subscribes and its listener takes this place.
  let change = (_state: AuthState) => {}
  const auth: Partial<AccountService> = {
    getState: async () => ({ status: 'anonymous' }),
    onStateChanged: (listener) => ((change = listener), () => {}),
    onRequired: () => () => {},
  }
  // The heading names the account as well, so a test can tell that the project stayed while the
  // account changed.
  const Project: InterfaceParts['Project'] = ({ project, accountKey }) => <h1>{`${project.name} of ${accountKey}`}</h1>
  await renderApp({ projects: ['Rain', 'Dawn'], activeProject: 'Rain', parts: { ...parts, Project }, auth })
  const user = { id: 'mei', username: 'mei', displayName: 'Mei' } as AccountUser
  const signIn = () => change({ status: 'authenticated', source: 'account_session', user })
  // It has opened by itself, and what another account had open last is another one.
  await expect.element(heading('Rain of anonymous')).toBeVisible()
  // With no active project left in the store, only the view carried over from the anonymous
  // session can bring up Rain for mei.
  await window.tovan!.localStore.setActiveProjectId(null)
  signIn()
  await expect.element(heading('Rain of mei')).toBeVisible()
  change({ status: 'anonymous' })
  // Opened by a click and not by itself, so at the next sign-in it wins over the Rain that is
  // stored for mei.
  await button('Dawn').click()
  await expect.element(heading('Dawn of anonymous')).toBeVisible()
  signIn()
  await expect.element(heading('Dawn of mei')).toBeVisible()
  // Leaves the settings as mei's last place, which the project clicked after signing out must
  // override again.
  await button('Settings').click()
  change({ status: 'anonymous' })
  await button('Rain').click()
  signIn()
  await expect.element(heading('Rain of mei')).toBeVisible()
  await button('Settings').click()
  // Makes Dawn the project that opens by itself once the session ends. The refresh has to come
  // first, as the choice is made from the cached state.
  await window.tovan!.localStore.setActiveProjectId('Dawn')
  await queryClient.invalidateQueries()
  change({ status: 'anonymous' })
  await expect.element(heading('Dawn of anonymous')).toBeVisible()
  signIn()
  // Nobody chose Dawn this time, so it gives way to the settings, where mei was last.
  await expect.element(heading('Settings page')).toBeVisible()
})

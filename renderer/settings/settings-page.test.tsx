import { expect, test } from 'vitest'
import { useOpenProviderSettings } from '../library/providers/provider-settings-link'
import { folderState, renderApp } from '../library/test-shell'
import { SettingsPage } from './settings-page'

function Project() {
  const openProviderSettings = useOpenProviderSettings()
  return (
    <button className="m-40" onClick={() => openProviderSettings('video')}>
      Generate
    </button>
  )
}

test('a screen that lacks a key leads to it and back, and the next visit begins on the first tab', async () => {
  const { screen } = await renderApp({ projects: ['Ferry'], activeProject: 'Ferry', parts: { Project, Settings: SettingsPage } })
  await screen.getByRole('button', { name: 'Generate' }).click()
  await expect.element(screen.getByRole('button', { name: /^Videos/ })).toHaveAttribute('aria-pressed', 'true')
  await screen.getByRole('button', { name: 'Back' }).click()
  await expect.element(screen.getByRole('button', { name: 'Generate' })).toBeVisible()
  await screen.getByRole('button', { name: 'Settings' }).click()
  await expect.element(screen.getByRole('tab', { name: 'Generation' })).toHaveAttribute('aria-selected', 'true')
})

test('during a scan the folder can be opened but not changed, and a refused opening leaves no button disabled', async () => {
  const store = {
    getLocalWorkspaceFolder: async () => folderState({ status: 'scanning' }),
    revealLocalWorkspacePath: () => Promise.reject(new Error('Workspace folder is not configured.')),
  }
  const { screen } = await renderApp({ store, parts: { Settings: SettingsPage } })
  await screen.getByRole('button', { name: 'Settings' }).click()
  await screen.getByRole('tab', { name: 'Workspace' }).click()
  const open = screen.getByRole('button', { name: 'Open folder' })
  await open.click()
  await expect.element(screen.getByText('No folder is chosen')).toBeVisible()
  await expect.element(open).toBeEnabled()
  await expect.element(screen.getByRole('button', { name: 'Choose another folder' })).toBeDisabled()
})

/*
 * Checks when the notice about an incomplete project appears, stays and comes back, with a fake
 * sync bridge on `window`. openProject renders the notice next to an element that prints the same
 * status, and returns `turn`, which changes the status and waits until that element shows it. The
 * tests then count the toast calls or look for the toast's text.
 */
import { QueryClient, QueryClientProvider, useQuery } from '@tanstack/react-query'
import { expect, onTestFinished, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import type { TovanApi } from '#bridge/contract'
import type { SyncEntityStatus } from '#schema/records/sync-operation'
import { I18nProvider } from '../../foundation/texts/i18n'
import { appToast, Toaster } from '../../foundation/toasts'
import { EditorContext } from '../../workbench/editor/editor-context'
import { createTestEditor } from '../../workbench/editor/test-editor'
import { ProjectSyncNotice } from './project-sync-notice'

/** What the notice knows. */
function Status() {
  // Uses the notice's query key, so both read the same cache entry and the printed status is the
  // one the notice gets.
  const { data } = useQuery<SyncEntityStatus>({
    queryKey: ['personal-sync', 'project-status', 'project'],
    queryFn: () => window.tovan!.sync.getEntityStatus('project', 'project'),
  })
  return <output>{data}</output>
}

async function openProject(first: SyncEntityStatus) {
  let status = first
  // Replaced by the listener as soon as the notice subscribes, so `turn` can report a change the
  // way the bridge would.
  let change = () => {}
  const getEntityStatus = async () => status
  const sync = { getEntityStatus, onDidChange: (listener: () => void) => ((change = listener), () => {}) }
  const localStore = { onDidChange: () => () => {} }
  // Has to be there before the render, because the notice reads the bridge from `window` while it
  // renders.
  Object.assign(window, { tovan: { sync, localStore } as unknown as TovanApi })
  onTestFinished(() => void Reflect.deleteProperty(window, 'tovan'))
  const screen = await render(
    <QueryClientProvider client={new QueryClient()}>
      <Toaster />
      <EditorContext value={createTestEditor()}>
        <ProjectSyncNotice />
        <Status />
      </EditorContext>
    </QueryClientProvider>,
    { wrapper: I18nProvider },
  )
  // Waiting for the text matters: changes in quick succession could end in a single read, and the
  // notice would never see the statuses between.
  async function turn(next: SyncEntityStatus) {
    status = next
    change()
    await expect.element(screen.getByRole('status')).toHaveTextContent(next)
  }
  return { screen, turn }
}

test('that files are still to come is told once, however often the project is sent meanwhile', async () => {
  const [info, warning] = [vi.spyOn(appToast, 'info'), vi.spyOn(appToast, 'warning')]
  const { turn } = await openProject('arriving')
  await expect.poll(() => info.mock.calls.length).toBe(1)
  // 'arriving' comes a second time after 'syncing' but was told already, so the whole run gives
  // one info and, for 'incomplete', one warning.
  for (const next of ['syncing', 'arriving', 'syncing', 'incomplete'] as const) await turn(next)
  await expect.poll(() => warning.mock.calls.length).toBe(1)
  expect(info).toHaveBeenCalledTimes(1)
})

test('that the cloud has no room for a project stays until it is read, and is told again only once it had room', async () => {
  const { screen } = await openProject('oversized')
  const notice = screen.getByText('The cloud has no more room for this project')
  await expect.element(notice).toBeVisible()
  // Left without a click on Close, so the notice doesn't count as read and the next opening shows
  // it again.
  await screen.unmount()
  const again = await openProject('oversized')
  await again.screen.getByRole('button', { name: 'Close' }).click()
  await expect.element(notice).not.toBeInTheDocument()
  // No 'synced' lies between, so the notice still counts as told.
  for (const next of ['syncing', 'oversized'] as const) await again.turn(next)
  expect(notice.query()).toBeNull()
  // 'synced' clears both marks, told and read, so the next 'oversized' is told like a first one.
  for (const next of ['synced', 'oversized'] as const) await again.turn(next)
  await expect.element(notice).toBeVisible()
})

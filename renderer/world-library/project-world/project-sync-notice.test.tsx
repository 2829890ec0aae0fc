import { QueryClient, QueryClientProvider, useQuery } from '@tanstack/react-query'
import { expect, onTestFinished, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import type { TovanApi } from '#bridge/contract'
import type { SyncEntityStatus } from '#schema/records/sync-operation'
import { I18nProvider } from '../../foundation/texts/i18n'
import { appToast } from '../../foundation/toasts'
import { EditorContext } from '../../workbench/editor/editor-context'
import { createTestEditor } from '../../workbench/editor/test-editor'
import { ProjectSyncNotice } from './project-sync-notice'

/** What the notice knows. */
function Status() {
  const { data } = useQuery<SyncEntityStatus>({
    queryKey: ['personal-sync', 'project-status', 'project'],
    queryFn: () => window.tovan!.sync.getEntityStatus('project', 'project'),
  })
  return <output>{data}</output>
}

test('that files are still to come is told once, however often the project is sent meanwhile', async () => {
  let status: SyncEntityStatus = 'arriving'
  const getEntityStatus = async () => status
  let change = () => {}
  const sync = { getEntityStatus, onDidChange: (listener: () => void) => ((change = listener), () => {}) }
  const localStore = { onDidChange: () => () => {} }
  Object.assign(window, { tovan: { sync, localStore } as unknown as TovanApi })
  onTestFinished(() => void Reflect.deleteProperty(window, 'tovan'))
  const [info, warning] = [vi.spyOn(appToast, 'info'), vi.spyOn(appToast, 'warning')]
  const screen = await render(
    <QueryClientProvider client={new QueryClient()}>
      <EditorContext value={createTestEditor()}>
        <ProjectSyncNotice />
        <Status />
      </EditorContext>
    </QueryClientProvider>,
    { wrapper: I18nProvider },
  )
  await expect.poll(() => info.mock.calls.length).toBe(1)
  for (const next of ['syncing', 'arriving', 'syncing', 'incomplete'] as const) {
    status = next
    change()
    await expect.element(screen.getByRole('status')).toHaveTextContent(next)
  }
  await expect.poll(() => warning.mock.calls.length).toBe(1)
  expect(info).toHaveBeenCalledTimes(1)
})

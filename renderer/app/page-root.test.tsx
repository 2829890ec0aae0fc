/*
 * Tests the frame around the page: the query cache that follows changes in the local store, and
 * the boundary that catches errors while drawing. The first test puts a fake bridge on window and
 * calls its listeners itself, reading the number of fetches off the screen. The second draws a
 * component that throws until a flag is cleared.
 */
import { useQuery } from '@tanstack/react-query'
import { expect, onTestFinished, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import type { LocalStoreChange } from '#schema/records/local-store-change'
import { I18nProvider } from '../foundation/texts/i18n'
import { ErrorBoundary } from './error-boundary'
import { coverQueryKeys, queryClient } from '../library/query-cache'
import { QueryCacheProvider } from '../library/query-cache-provider'

test('stored content on screen is read again once after a burst of changes, and covers only when they are concerned', async () => {
  const listeners = new Set<(change: LocalStoreChange) => void>()
  const onDidChange = (listener: (change: LocalStoreChange) => void) => {
    listeners.add(listener)
    return () => listeners.delete(listener)
  }
  // The bridge is in place before the render so that the provider can subscribe to it. Without
  // configurable, the property could not be deleted afterwards.
  Object.defineProperty(window, 'tovan', { value: { localStore: { onDidChange } }, configurable: true })
  onTestFinished(() => {
    Reflect.deleteProperty(window, 'tovan')
    // The client is shared by the module, so entries left in it could reach another test.
    queryClient.clear()
  })
  const hear = (...changes: Omit<LocalStoreChange, 'occurredAt'>[]) => {
    for (const change of changes) for (const listener of listeners) listener({ ...change, occurredAt: '2024-05-01' })
  }
  // Each query returns its own count, so the text on screen shows how often each one was read.
  const reads = { worlds: 0, projects: 0, a: 0, b: 0 }
  const useReads = (name: keyof typeof reads, queryKey: readonly string[]) => useQuery({ queryKey, queryFn: () => ++reads[name] }).data
  function Library() {
    const worlds = useReads('worlds', ['local-store', 'worlds', 'list'])
    const projects = useReads('projects', ['local-store', 'projects', 'state'])
    const covers = [useReads('a', [...coverQueryKeys.projects, 'a', '1']), useReads('b', [...coverQueryKeys.projects, 'b', '1'])]
    return `worlds ${worlds}, projects ${projects}, covers ${covers.join()}`
  }
  const screen = await render(<Library />, { wrapper: QueryCacheProvider })
  await expect.element(screen.getByText('worlds 1, projects 1, covers 1,1')).toBeVisible()
  // Two changes, yet worlds goes from 1 to 2 and not to 3. Projects and covers are not concerned.
  hear({ scope: 'canvas' }, { scope: 'draft_assets' })
  await expect.element(screen.getByText('worlds 2, projects 1, covers 1,1')).toBeVisible()
  // Twenty changes to project a cause one read of the projects and one of its cover, while cover b
  // stays at 1.
  hear(...Array.from({ length: 20 }, () => ({ scope: 'projects' as const, projectId: 'a' })))
  await expect.element(screen.getByText('worlds 2, projects 2, covers 2,1')).toBeVisible()
  // A change without a projectId concerns the covers of both projects. Cover a is named twice over
  // but still read only once more.
  hear({ scope: 'projects', projectId: 'a' }, { scope: 'projects' })
  await expect.element(screen.getByText('worlds 2, projects 3, covers 3,2')).toBeVisible()
  // Settings make the project state stale but leave the covers alone.
  hear({ scope: 'settings' })
  await expect.element(screen.getByText('worlds 2, projects 4, covers 3,2')).toBeVisible()
  await screen.unmount()
  expect(listeners).toHaveLength(0)
})

test('a failure while drawing leaves a way back', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  onTestFinished(() => log.mockRestore())
  let broken = true
  function Screen() {
    if (broken) throw new Error('No such shot')
    return <p>Shot 1</p>
  }
  const screen = await render(
    <ErrorBoundary>
      <Screen />
    </ErrorBoundary>,
    { wrapper: I18nProvider },
  )
  // The cause has to be gone before the click, or the new attempt would throw again.
  broken = false
  await screen.getByRole('button', { name: 'Reload' }).click()
  await expect.element(screen.getByText('Shot 1')).toBeVisible()
})

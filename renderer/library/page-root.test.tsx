/*
 * Checks in a real browser two things that surround the pages: the query cache that follows
 * changes in the store, and the boundary that catches failures while drawing. The first test plays
 * the store's part by calling the listeners that the provider has registered, and counts the
 * reads. The second makes a component throw, mends it and presses the button.
 */
import { useQuery } from '@tanstack/react-query'
import { expect, onTestFinished, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import type { LocalStoreScope } from '#schema/records/local-store-change'
import { I18nProvider } from '../foundation/texts/i18n'
import { ErrorBoundary } from './error-boundary'
import { queryClient } from './query-cache'
import { QueryCacheProvider } from './query-cache-provider'

test('stored content on screen is read again when it has changed, and only then', async () => {
  const listeners = new Set<(change: { scope: LocalStoreScope }) => void>()
  const onDidChange = (listener: (change: { scope: LocalStoreScope }) => void) => {
    listeners.add(listener)
    return () => listeners.delete(listener)
  }
  // Must be in place before the render, so that the provider finds a store to listen to. It is
  // configurable because the property could not be deleted afterwards otherwise.
  Object.defineProperty(window, 'tovan', { value: { localStore: { onDidChange } }, configurable: true })
  onTestFinished(() => {
    Reflect.deleteProperty(window, 'tovan')
    // The client is shared by the whole module, so results left in it could answer the queries of
    // a later test.
    queryClient.clear()
  })
  // Each read returns its own running number, so the text on screen tells how often either list
  // was read.
  const reads = { worlds: 0, projects: 0 }
  function Library() {
    const worlds = useQuery({ queryKey: ['local-store', 'worlds', 'list'], queryFn: () => ++reads.worlds })
    const projects = useQuery({ queryKey: ['local-store', 'projects', 'state'], queryFn: () => ++reads.projects })
    return `worlds ${worlds.data}, projects ${projects.data}`
  }
  const screen = await render(<Library />, { wrapper: QueryCacheProvider })
  await expect.element(screen.getByText('worlds 1, projects 1')).toBeVisible()
  // These two scopes touch the worlds but not the projects: the counts go from 1 and 1 to 2 and 1.
  for (const scope of ['canvas', 'draft_assets'] as const) for (const hear of listeners) hear({ scope })
  await expect.element(screen.getByText('worlds 2, projects 1')).toBeVisible()
  // The reverse case: the projects are read a second time while the worlds stay at 2.
  for (const hear of listeners) hear({ scope: 'settings' })
  await expect.element(screen.getByText('worlds 2, projects 2')).toBeVisible()
  await screen.unmount()
  // Unmounting must have called the function that `onDidChange` returned, or the listener would
  // still be in the set.
  expect(listeners).toHaveLength(0)
})

test('a failure while drawing leaves a way back', async () => {
  // React reports errors that a boundary has caught to the console; this keeps the expected one
  // out of the test's output.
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
  // Must come before the click, as the component would throw again on the next drawing.
  broken = false
  await screen.getByRole('button', { name: 'Reload' }).click()
  await expect.element(screen.getByText('Shot 1')).toBeVisible()
})

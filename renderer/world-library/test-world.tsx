/*
 * Prepares browser tests of the world workspace: it fills the browser's own store, renders a view
 * inside the providers it needs and finds buttons on the page. A test creates a world first,
 * renders it by the id it gets back, and can read the stored result from the same store
 * afterwards. Creating and rendering both register their clean-up with the running test, so they
 * can't be called outside of one.
 */
import type { ReactNode } from 'react'
import { onTestFinished } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import type { TovanApi } from '#bridge/contract'
import { TooltipProvider } from '../foundation/overlays'
import { I18nProvider } from '../foundation/texts/i18n'
import { Toaster } from '../foundation/toasts'
import { browserStore } from '../library/browser-store'
import type { LocalStore } from '../library/local-store'
import { queryClient } from '../library/query-cache'
import { QueryCacheProvider } from '../library/query-cache-provider'
import { WorldWorkspace } from './world-workspace'

interface Program {
  /** In place of what the browser's own store answers. */
  store?: Partial<LocalStore>
  capabilities?: Partial<TovanApi['capabilities']>
}

/** For tests: a world in the browser's store, with scenes of these names. */
export async function createWorld(name: string, scenes: readonly string[] = []): Promise<string> {
  // Registered before the first write, so that a creation that fails halfway leaves nothing for
  // the next test.
  onTestFinished(() => localStorage.clear())
  const { id } = await browserStore.createWorld({ name })
  // One after another, so that the scenes are created in the order of their names.
  for (const scene of scenes) await browserStore.createScene(id, { name: scene })
  return id
}

export const readWorld = async (worldId: string) => (await browserStore.getWorld(worldId))!

export async function renderInProgram(view: ReactNode, { store, capabilities }: Program = {}) {
  await page.viewport(1440, 1200)
  // The order of the spreads matters: the test's own answers come last and win, even over the
  // silent onDidChange.
  const localStore = { ...browserStore, onDidChange: () => () => {}, ...store }
  // Has to be configurable, or the clean-up couldn't delete it and the next test couldn't define
  // it again.
  Object.defineProperty(window, 'tovan', { value: { localStore, capabilities }, configurable: true })
  onTestFinished(() => {
    Reflect.deleteProperty(window, 'tovan')
    queryClient.clear()
  })
  return render(
    <I18nProvider>
      <QueryCacheProvider>
        <TooltipProvider>
          <div className="fixed inset-0">{view}</div>
          <Toaster />
        </TooltipProvider>
      </QueryCacheProvider>
    </I18nProvider>,
  )
}

export function renderWorld(worldId: string, program?: Program) {
  return renderInProgram(<WorldWorkspace worldId={worldId} onClose={() => {}} onCreateProject={() => {}} />, program)
}

export const button = (name: string) => page.getByRole('button', { name, exact: true })

/** On the picture of a card, clear of its controls. */
export const clickCard = (name: string, modifiers: 'Control'[] = []) => button(name).click({ modifiers, position: { x: 60, y: 30 } })

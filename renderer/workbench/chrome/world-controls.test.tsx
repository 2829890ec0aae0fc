/*
 * Follows one project through the world controls: no button while the slot is empty, one to choose
 * a world once it is filled, and one to open the world once the project has it.
 */
import { expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { TooltipProvider } from '../../foundation/overlays'
import { I18nProvider } from '../../foundation/texts/i18n'
import { EditorContext } from '../editor/editor-context'
import { createTestEditor } from '../editor/test-editor'
import { WorldControls } from './world-controls'
import { worldAccessSlot } from '../features/workbench-slots'

test('a project finds a world, and then opens it; without their dialogs nothing leads there', async () => {
  // `requestWorldSelect` answers `true` but binds nothing, which is why the test sets
  // `activeWorldId` itself further down.
  const worlds = { requestWorldSelect: vi.fn(async () => true), openWorldAssets: vi.fn(), closeWorldAssets() {} }
  const editor = createTestEditor()
  // The spread makes a new context value at each call, so whatever reads the context renders
  // again.
  const controls = () => (
    <I18nProvider>
      <TooltipProvider>
        <EditorContext value={{ ...editor }}>
          <WorldControls />
        </EditorContext>
      </TooltipProvider>
    </I18nProvider>
  )
  const screen = await render(controls())
  expect(screen.getByRole('button').query()).toBeNull()
  worldAccessSlot.fill(() => worlds)(editor)
  await screen.rerender(controls())
  await screen.getByRole('button', { name: 'Choose a World' }).click()
  expect(worlds.requestWorldSelect).toHaveBeenCalledOnce()
  // Sets only the id and leaves `activeWorld` alone, which is the state between binding a world
  // and having read it.
  editor.set(({ project }) => ({ project: { ...project, activeWorldId: 'world' } }))
  // The World is still being read, so it has no name yet.
  await screen.getByRole('button', { name: /^World.* · \S/ }).click()
  expect(worlds.openWorldAssets).toHaveBeenCalledOnce()
})

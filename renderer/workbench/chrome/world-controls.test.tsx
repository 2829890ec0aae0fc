import { expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { TooltipProvider } from '../../foundation/overlays'
import { I18nProvider } from '../../foundation/texts/i18n'
import { EditorContext } from '../editor/editor-context'
import { createTestEditor } from '../editor/test-editor'
import { WorldControls } from './world-controls'

test('a project finds a world, and then opens it; without their dialogs nothing leads there', async () => {
  const onRequestWorldSelect = vi.fn(async () => true)
  const editor = createTestEditor()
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
  Object.assign(editor, { onRequestWorldSelect })
  await screen.rerender(controls())
  await screen.getByRole('button', { name: 'Choose a World' }).click()
  expect(onRequestWorldSelect).toHaveBeenCalledOnce()
  editor.set(({ project }) => ({ project: { ...project, activeWorldId: 'world' } }))
  await screen.getByRole('button', { name: /^World/ }).click()
  expect(editor.get().worldAssetsDialogOpen).toBe(true)
})

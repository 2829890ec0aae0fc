import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { I18nProvider } from '../../foundation/texts/i18n'
import { storeLocale } from '../../foundation/texts/locale'
import { WorldStyleEditorDialog } from './world-style-editor-dialog'

test('leaving with edits asks first, and the question goes with a dialog that is saved meanwhile', async () => {
  storeLocale('en')
  const ignore = () => {}
  const actions = { onOpenChange: ignore, onFormChange: ignore, onSave: ignore, onBrowseLibrary: ignore }
  const view = (open: boolean, name: string) => (
    <I18nProvider>
      <WorldStyleEditorDialog
        mode="create"
        isSaving={false}
        form={{ presetId: '', name, stylePrompt: '', negativePrompt: '' }}
        {...{ open, ...actions }}
      />
    </I18nProvider>
  )
  const question = page.getByRole('alertdialog')
  const screen = await render(view(true, ''))
  await screen.rerender(view(true, 'Ink'))
  await userEvent.keyboard('{Escape}')
  await expect.element(question).toBeVisible()
  await screen.rerender(view(false, 'Ink'))
  await screen.rerender(view(true, 'Ink'))
  await expect.element(page.getByRole('dialog')).toBeVisible()
  await expect.element(question).not.toBeInTheDocument()
})

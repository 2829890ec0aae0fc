import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { I18nProvider } from '../../foundation/texts/i18n'
import { storeLocale } from '../../foundation/texts/locale'
import { WorldStyleLibraryDialog } from './world-style-library-dialog'

test('a search that finds nothing keeps the preset that was highlighted before', async () => {
  storeLocale('en')
  const onSelectPreset = vi.fn(async () => true)
  await render(
    <I18nProvider>
      <WorldStyleLibraryDialog open onOpenChange={() => {}} onCreateCustom={() => {}} onSelectPreset={onSelectPreset} />
    </I18nProvider>,
  )
  await page.getByRole('textbox').fill('noir suspense')
  await page.getByRole('textbox').fill('noir suspense at noon')
  await expect.element(page.getByRole('heading', { name: 'Noir Suspense' })).toBeInTheDocument()
  await page.getByRole('button', { name: 'Use this style' }).click()
  expect(onSelectPreset).toHaveBeenCalledWith(expect.objectContaining({ id: 'noir_suspense' }))
})

/*
 * Checks in a real browser that choosing a language changes the shown text and the page's
 * language, and survives a new mount of the provider. It counts on a browser that starts in
 * English.
 */
import { afterEach, expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { I18nProvider, useI18n } from './i18n'

afterEach(() => localStorage.clear())

function LanguageButton() {
  const { t, setLocale } = useI18n()
  return (
    <button type="button" onClick={() => setLocale('ja')}>
      {t('common.actions.cancel')}
    </button>
  )
}

test('a chosen language holds at once and at the next start', async () => {
  const first = await render(<LanguageButton />, { wrapper: I18nProvider })
  await first.getByRole('button', { name: 'Cancel' }).click()
  await expect.element(first.getByRole('button', { name: 'キャンセル' })).toBeVisible()
  expect(document.documentElement.lang).toBe('ja-JP')
  // Unmounting drops the provider's state, so the second render can know Japanese only from
  // localStorage.
  await first.unmount()
  const next = await render(<LanguageButton />, { wrapper: I18nProvider })
  await expect.element(next.getByRole('button', { name: 'キャンセル' })).toBeVisible()
})

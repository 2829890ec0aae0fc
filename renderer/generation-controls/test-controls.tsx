/*
 * Mounts one control for a browser test inside the providers for texts, queries and tooltips, at a
 * fixed window size. It puts a window.tovan that has nothing but byok in place first, and undoes
 * the shared state when the test ends.
 */
import { QueryClientProvider } from '@tanstack/react-query'
import type { ReactNode } from 'react'
import { onTestFinished } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import type { TovanApi } from '#bridge/contract'
import { TooltipProvider } from '../foundation/overlays'
import { I18nProvider } from '../foundation/texts/i18n'
import { storeLocale } from '../foundation/texts/locale'
import { queryClient } from '../library/query-cache'

/** For tests: a control in English, with the user's own providers answering as given. */
export async function renderControl(control: ReactNode, byok: Partial<TovanApi['byok']> = {}) {
  await page.viewport(1000, 800)
  storeLocale('en')
  // Without configurable, the cleanup could not delete the property and the next test could not
  // define it again.
  Object.defineProperty(window, 'tovan', { value: { byok }, configurable: true })
  // The query client and local storage outlive a single test, so leftovers would reach the next
  // one.
  onTestFinished(() => {
    Reflect.deleteProperty(window, 'tovan')
    queryClient.clear()
    localStorage.clear()
  })
  return render(
    <I18nProvider>
      <QueryClientProvider client={queryClient}>
        <TooltipProvider>{control}</TooltipProvider>
      </QueryClientProvider>
    </I18nProvider>,
  )
}

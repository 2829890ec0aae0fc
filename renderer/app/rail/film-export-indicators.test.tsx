/*
 * Checks in a real browser that a running export holds the window open, by sending the page the
 * same beforeunload event that closing it would.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { TooltipProvider } from '../../foundation/overlays'
import { I18nProvider } from '../../foundation/texts/i18n'
import { noteExportEnd, noteExportStart } from '../../library/film-exports'
import { provideLocalStore } from '../../library/test-bridge'
import { FilmExportIndicators } from './film-export-indicators'

test('the window stays open while a film is exported, until the user stops the export or it ends', async () => {
  // Cancelling ends the export at once here, so the last close finds nothing running.
  provideLocalStore({ cancelVideoComposition: async (id) => noteExportEnd(id) })
  await render(
    <I18nProvider>
      <TooltipProvider>
        <FilmExportIndicators onOpenProject={() => {}} />
      </TooltipProvider>
    </I18nProvider>,
  )
  // dispatchEvent returns false when a listener has prevented the event. So true means that the
  // window may close and false that it is held; without cancelable it would be true in either
  // case.
  const close = () => dispatchEvent(new Event('beforeunload', { cancelable: true }))
  const question = page.getByRole('alertdialog', { name: 'A film is still being exported' })
  expect(close()).toBe(true)
  noteExportStart('export', { projectId: 'project', film: 'Rain' })
  // Waits until the export is drawn, since the indicator and the guard both follow from a render.
  // The button's name is the state followed by the film, hence the match at its end.
  await expect.element(page.getByRole('button', { name: /Rain$/ })).toBeVisible()
  expect(close()).toBe(false)
  await question.getByRole('button', { name: 'Keep exporting' }).click()
  await expect.element(question).not.toBeInTheDocument()
  // Keeping the export dismisses the question but not the guard: the next attempt is held as well
  // and asks again.
  expect(close()).toBe(false)
  await question.getByRole('button', { name: 'Cancel the export' }).click()
  await expect.element(question).not.toBeInTheDocument()
  expect(close()).toBe(true)
})

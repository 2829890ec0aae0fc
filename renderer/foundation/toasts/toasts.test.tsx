/*
 * Checks the notices from the call on appToast to their place on the page. Except for the test of
 * durations, which replaces sonner's function, the tests render the real host and look at what a
 * user would see. They cover how long notices stay, how identities are replaced or renewed, and
 * how notices get along with dialogs and fields.
 */
import { toast } from 'sonner'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { type Locator, page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { Field, Input } from '../controls'
import { Dialog, DialogContent, DialogTitle } from '../overlays'
import { I18nProvider } from '../texts/i18n'
import { appToast } from './app-toast'
import { Toaster } from './toaster'

// Sonner keeps its notices outside React, so unmounting the host alone would leave them for the
// next test.
afterEach(() => void toast.dismiss())

const host = () => render(<Toaster />, { wrapper: I18nProvider })

test('a notice stays for 3 seconds unless the caller wants it otherwise', () => {
  const show = vi.spyOn(toast, 'info').mockReturnValue(1)
  onTestFinished(() => show.mockRestore())
  appToast.info('a')
  appToast.info('b', { duration: 10_000 })
  expect(show.mock.calls.map(([, options]) => options?.duration)).toEqual([3000, 10_000])
})

test('a refused write of the workspace folder is not told a second time', async () => {
  const screen = await host()
  // The code sits at the end of a longer message here, as an error from a remote call carries it.
  // The second error only begins with the same words and must still be told.
  const refusal = new Error("Error invoking remote method 'localStore.saveProject': Error: WORKSPACE_WRITE_REQUIRED")
  expect(appToast.errorFrom(refusal, 'Not saved')).toBeUndefined()
  expect(appToast.errorFrom(new Error('WORKSPACE_WRITE_REQUIRED_ELSEWHERE'), 'Not renamed')).toBeDefined()
  await expect.element(screen.getByText('Not renamed')).toBeVisible()
  // Looked up without waiting, which is enough once the later notice is visible.
  expect(screen.getByText('Not saved').query()).toBeNull()
})

test('a notice takes the place of the one with its identity, and nothing of that one stays', async () => {
  const screen = await host()
  appToast.error('Folder not found', { id: 'folder', description: 'It was moved', action: { label: 'Scan', onClick: () => {} } })
  await expect.element(screen.getByRole('button', { name: 'Scan' })).toBeVisible()
  appToast.info('Folder found', { id: 'folder' })
  // The anchors make this fail if the old description or button is still in the notice.
  await expect.element(screen.getByRole('listitem')).toHaveTextContent(/^Folder found$/)
})

test('a notice that comes while the last one of its identity fades out does not go with it', async () => {
  const screen = await host()
  const again = () => appToast.error('Still not saved', { id: 'save' })
  // Serves as a clock: this notice is dismissed after the one under test, so once it has left the
  // page, the earlier one has had time to fade out as well.
  const anotherHasFadedOut = async () => {
    const id = appToast.info('Another')
    await expect.element(screen.getByText('Another')).toBeVisible()
    appToast.dismiss(id)
    await expect.element(screen.getByText('Another')).not.toBeInTheDocument()
  }
  appToast.error('Not saved', { id: 'save', action: { label: 'Retry', onClick: again } })
  // The click lets go of 'save' before it calls again, so the new notice is shown as 'save 1' and
  // the fading 'save' can't take it along. The dismissal below goes to 'save 1' and raises the
  // count, and the next notice becomes 'save 2'.
  await screen.getByRole('button', { name: 'Retry' }).click()
  await anotherHasFadedOut()
  expect(screen.getByRole('listitem').element()).toHaveTextContent('Still not saved')
  appToast.dismiss('save')
  again()
  await anotherHasFadedOut()
  expect(screen.getByRole('listitem').element()).toHaveTextContent('Still not saved')
})

test('a notice about long work stays until it is dismissed', async () => {
  const screen = await host()
  const id = appToast.loading('Importing')
  await expect.element(screen.getByText('Importing')).toBeVisible()
  appToast.dismiss(id)
  await expect.element(screen.getByText('Importing')).not.toBeInTheDocument()
})

test('the button of a notice works over an open dialog and leaves it open', async () => {
  const undo = vi.fn()
  const screen = await render(
    <I18nProvider>
      <Toaster />
      <Dialog defaultOpen>
        <DialogContent aria-describedby={undefined}>
          <DialogTitle>Export project</DialogTitle>
        </DialogContent>
      </Dialog>
    </I18nProvider>,
  )
  appToast.success('Deleted', { action: { label: 'Undo', onClick: undo } })
  await screen.getByRole('button', { name: 'Undo' }).click()
  expect(undo).toHaveBeenCalledOnce()
  await expect.element(screen.getByText('Deleted')).not.toBeInTheDocument()
  // Asked only after the notice is gone, so that a dialog closed by the same click would be
  // noticed.
  await expect.element(screen.getByRole('dialog', { name: 'Export project' })).toBeVisible()
})

// If centred in a window of 900 pixels, a dialog of 640 begins at 130, and a notice fits above it
// at 130 - 12 - 64 = 54. One of 740 begins at 80, which would leave 4, less than the gap of 12, so
// the notice goes below the title.
test.each([
  { name: 'above a dialog that leaves it room', height: 640 },
  { name: 'below the title of a higher one', height: 740 },
])('a notice covers no title: $name', async ({ height }) => {
  await page.viewport(1200, 900)
  const screen = await render(
    <I18nProvider>
      <Toaster />
      <Dialog defaultOpen>
        <DialogContent aria-describedby={undefined} className="content-start" style={{ height }}>
          <DialogTitle>Export project</DialogTitle>
        </DialogContent>
      </Dialog>
    </I18nProvider>,
  )
  appToast.info('Exporting', { description: 'This takes a minute' })
  await expectUncovered(screen.getByText('Export project'))
})

// A notice at its usual top takes 120 to 184. For a field that begins at 170 it moves up to 170 -
// 12 - 64 = 94. The field's left edge of 500 lies within the notice's 390 to 810, otherwise it
// would be ignored.
test.each([100, 130, 170])('a notice covers no name that is to be corrected, %i pixels below the top', async (top) => {
  await page.viewport(1200, 900)
  const screen = await render(
    <I18nProvider>
      <Toaster />
      <div style={{ position: 'fixed', top, left: 500 }}>
        <Field label="Name" error="That name is taken">
          <Input defaultValue="Ann" />
        </Field>
      </div>
    </I18nProvider>,
  )
  appToast.warning('Choose another name')
  await expectUncovered(screen.getByRole('textbox'))
  await expectUncovered(screen.getByText('That name is taken'))
})

async function expectUncovered(locator: Locator) {
  const notice = page.getByRole('listitem')
  await expect.element(notice).toBeVisible()
  const boxOf = (shown: Locator) => shown.element().getBoundingClientRect()
  // Polled because the place is worked out in an animation frame after the notice appears. Only
  // heights are compared, so standing beside the element doesn't count as uncovered.
  await expect.poll(() => boxOf(notice).bottom <= boxOf(locator).top || boxOf(notice).top >= boxOf(locator).bottom).toBe(true)
}

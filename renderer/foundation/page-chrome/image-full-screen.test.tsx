/*
 * Covers the fullscreen image in a browser: how it closes without disturbing the dialog and
 * selection around its opener, how several images share the mark and scroll lock on the body, and
 * how a failed load ends the spinner. The closing cases go through `ImageFullScreen`; the others
 * render `FullscreenImageOverlay` directly and control `open` themselves.
 */
import { expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { Dialog, DialogContent, DialogTitle } from '../overlays'
import { renderSurfaces } from '../overlays/test-surfaces'
import { MarqueeSelectionSurface } from '../selection'
import { FullscreenImageOverlay, ImageFullScreen } from '.'

const PICTURE = "data:image/svg+xml,<svg xmlns='http://www.w3.org/2000/svg' width='40' height='30'/>"
/**
 * Searches the document because the layer is portalled into the body, outside the rendered tree.
 * It looks anew on each call.
 */
const view = () => document.querySelector('.fullscreen-image') as HTMLElement

const closing = [
  { name: 'Escape', act: () => userEvent.keyboard('{Escape}') },
  { name: 'a click', act: () => userEvent.click(view(), { position: { x: 30, y: 30 } }) },
]
for (const { name, act } of closing) {
  test(`${name} closes the image and leaves the dialog and the selection beneath alone`, async () => {
    // React events bubble from a portal to its component parents, so without the layer stopping
    // them, a click on the image would reach both of these mocks.
    const onSelectionChange = vi.fn()
    const onClick = vi.fn()
    const screen = await renderSurfaces(
      <Dialog defaultOpen>
        <DialogContent aria-describedby={undefined} onClick={onClick}>
          <DialogTitle>Character</DialogTitle>
          <MarqueeSelectionSurface
            aria-label="Versions"
            orderedIds={['a']}
            selectedIds={new Set(['a'])}
            onSelectionChange={onSelectionChange}
          >
            <ImageFullScreen src={PICTURE} alt="Lin Yue" closeLabel="Back" className="size-20" />
          </MarqueeSelectionSurface>
        </DialogContent>
      </Dialog>,
    )
    const dialog = screen.getByRole('dialog', { name: 'Character' })
    const opener = screen.getByRole('button', { name: 'Lin Yue' })
    ;(opener.element() as HTMLElement).focus()
    await userEvent.keyboard('{Enter}')
    await expect.element(screen.getByRole('button', { name: 'Back' })).toHaveFocus()
    // The layer cancels Tab, so the focus can't leave its close button.
    await userEvent.tab()
    await expect.element(screen.getByRole('button', { name: 'Back' })).toHaveFocus()
    await act()
    await expect.poll(() => view().dataset.state).toBe('closed')
    await expect.element(opener).toHaveFocus()
    await expect.element(dialog).toHaveAttribute('data-state', 'open')
    expect(onSelectionChange).not.toHaveBeenCalled()
    expect(onClick).not.toHaveBeenCalled()
    // The first press outside still counts.
    await userEvent.click(document.querySelector('.modal-overlay') as Element, { position: { x: 4, y: 4 } })
    await expect.element(dialog).not.toBeInTheDocument()
  })
}

test('the page stays marked and still until the last of several images has closed', async () => {
  // A value other than the default shows that the old style is restored and not just cleared. The
  // first lock stores `scroll`; the second finds `hidden` and stores nothing.
  document.body.style.overflow = 'scroll'
  const images = (first: boolean, second: boolean) => (
    <>
      <FullscreenImageOverlay open={first} onOpenChange={() => {}} src={PICTURE} alt="First" closeLabel="Close" />
      <FullscreenImageOverlay open={second} onOpenChange={() => {}} src={PICTURE} alt="Second" closeLabel="Close" />
    </>
  )
  const marked = () => document.body.dataset.imageFullscreenOpen
  const screen = await renderSurfaces(images(true, true))
  await screen.rerender(images(false, true))
  // The mark is removed in a timeout. Waiting one turn gives a removal that came too early the
  // chance to show.
  await new Promise((resolve) => setTimeout(resolve))
  expect(marked()).toBe('true')
  expect(document.body.style.overflow).toBe('hidden')
  await screen.unmount()
  await expect.poll(marked).toBeUndefined()
  expect(document.body.style.overflow).toBe('scroll')
  document.body.style.overflow = ''
})

test('an image that can not be loaded ends its loader', async () => {
  const screen = await renderSurfaces(
    <FullscreenImageOverlay open onOpenChange={() => {}} src="data:image/png;base64,broken" alt="Gone" closeLabel="Close" />,
  )
  await expect.element(screen.getByRole('dialog', { name: 'Gone' })).toBeVisible()
  // The error handler records the source as settled, just as a successful load does, and that
  // takes the spinner away.
  await expect.poll(() => view().querySelector('[data-slot="spinner"]')).toBeNull()
})

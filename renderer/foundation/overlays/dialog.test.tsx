/*
 * Tests in a real browser how dialogs and their neighbours close, stack, cover the page and give
 * the focus back. Example is the common dialog, and a loop runs the same tests for Escape and for
 * a press outside. The other tests set up scenes of their own with popovers, selects, notices and
 * alert dialogs. Stacking is judged by z-index, covering by which element the browser finds at a
 * point.
 */
import { type SyntheticEvent, useState } from 'react'
import { afterEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { Button, Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../controls'
import {
  AlertDialog,
  AlertDialogAction,
  AlertDialogCancel,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogTitle,
  AlertDialogTrigger,
  Dialog,
  DialogContent,
  DialogDescription,
  DialogTitle,
  DialogTrigger,
  FloatingPanel,
  FloatingPanelContent,
  FloatingPanelTrigger,
  FullscreenDialogContent,
  type ModalContentProps,
  Popover,
  PopoverContent,
  PopoverTrigger,
} from '.'
import { appToast, Toaster } from '../toasts'
import { renderSurfaces, slot, zIndexOf } from './test-surfaces'

// The body outlives each rendered scene. Left on it, this mark would keep the dialogs of later
// tests from closing.
afterEach(() => delete document.body.dataset.imageFullscreenOpen)

/**
 * The props go to the content and not to the root, which therefore keeps its own open state. The
 * surface prop swaps the content component, for instance for the full-window one.
 */
function Example({ children, surface: Content = DialogContent, ...props }: ModalContentProps & { surface?: typeof DialogContent }) {
  return (
    <Dialog>
      <DialogTrigger>Open</DialogTrigger>
      <Content {...props}>
        <DialogTitle>Export</DialogTitle>
        <DialogDescription>Into one file</DialogDescription>
        {children}
      </Content>
    </Dialog>
  )
}

/**
 * A click lands in the middle of its target by default, which is where the dialog lies. The corner
 * at 4, 4 belongs to the overlay alone. Without an overlay, the body is pressed.
 */
const pressOutside = () => userEvent.click(document.querySelector('.modal-overlay') ?? document.body, { position: { x: 4, y: 4 } })

const closing = [
  { name: 'Escape', act: () => userEvent.keyboard('{Escape}') },
  { name: 'a press outside', act: pressOutside },
]

// Four tests for each of the two ways to close, eight in all.
for (const { name, act } of closing) {
  test(`${name} closes a dialog, and the focus returns`, async () => {
    const screen = await renderSurfaces(<Example />)
    await screen.getByText('Open').click()
    await expect.element(screen.getByRole('dialog', { name: 'Export' })).toBeVisible()
    await act()
    await expect.element(screen.getByRole('dialog')).not.toBeInTheDocument()
    await expect.element(screen.getByText('Open')).toHaveFocus()
  })

  test(`${name} gives the focus back also when a field of the dialog had asked for it`, async () => {
    const screen = await renderSurfaces(
      <Example>
        <input autoFocus aria-label="Name" />
      </Example>,
    )
    await screen.getByText('Open').click()
    // React gives an autoFocus field the focus while it mounts, before effects run. A dialog that
    // looked only in an effect for the focus to return to would find its own field instead of the
    // trigger.
    await expect.element(screen.getByLabelText('Name')).toHaveFocus()
    await act()
    await expect.element(screen.getByText('Open')).toHaveFocus()
  })

  test(`${name} leaves a dialog open that must be answered, but is told to the caller`, async () => {
    const told = vi.fn()
    // The option is named after presses outside, but the loop shows that it holds for Escape as
    // well. In both cases the caller's handler must still hear of the attempt.
    const screen = await renderSurfaces(<Example closeOnInteractOutside={false} onEscapeKeyDown={told} onInteractOutside={told} />)
    await screen.getByText('Open').click()
    await act()
    expect(told).toHaveBeenCalled()
    await expect.element(screen.getByRole('dialog')).toHaveAttribute('data-state', 'open')
    // The dialog still closes through its button, so only the two casual ways are barred.
    await screen.getByRole('button', { name: 'Close' }).click()
    await expect.element(screen.getByRole('dialog')).not.toBeInTheDocument()
  })

  test(`${name} belongs to the image that fills the window, not to the dialog beneath`, async () => {
    const told = vi.fn()
    const screen = await renderSurfaces(<Example onEscapeKeyDown={told} onInteractOutside={told} />)
    await screen.getByText('Open').click()
    // Set only once the dialog is open, as when an image is enlarged from it. Unlike in the test
    // before, the caller's handlers must not hear of the attempt either.
    document.body.dataset.imageFullscreenOpen = 'true'
    await act()
    expect(told).not.toHaveBeenCalled()
    await expect.element(screen.getByRole('dialog')).toHaveAttribute('data-state', 'open')
  })
}

// Each row names its parts alike, so one test body serves three kinds of surface. All three show
// up with the role of a dialog.
test.each([
  { surface: 'dialog', Root: Dialog, Trigger: DialogTrigger, Content: DialogContent },
  { surface: 'popover', Root: Popover, Trigger: PopoverTrigger, Content: PopoverContent },
  { surface: 'floating panel', Root: FloatingPanel, Trigger: FloatingPanelTrigger, Content: FloatingPanelContent },
])('the Escape that ends a composition leaves a $surface open', async ({ Root, Trigger, Content }) => {
  const screen = await renderSurfaces(
    <Root>
      <Trigger>Open</Trigger>
      <Content aria-label="Character" aria-describedby={undefined}>
        <input aria-label="Name" />
      </Content>
    </Root>,
  )
  await screen.getByText('Open').click()
  const field = screen.getByLabelText('Name')
  await expect.element(field).toHaveFocus()
  // An input method takes this Escape to drop its unfinished text, and isComposing marks the key
  // as such. The event is built by hand to set that flag, and it bubbles so that listeners further
  // up hear it.
  field.element().dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', isComposing: true, bubbles: true, cancelable: true }))
  // A wrong close would need a moment to show, so a frame passes before the check.
  await new Promise(requestAnimationFrame)
  await expect.element(screen.getByRole('dialog')).toHaveAttribute('data-state', 'open')
  // The plain key closes the surface, which proves that it does listen for Escape and had only
  // passed over the first one.
  await userEvent.keyboard('{Escape}')
  await expect.element(screen.getByRole('dialog')).not.toBeInTheDocument()
})

test('what is open takes the pointer from the canvas, but changes no style that all its nodes would inherit', async () => {
  const screen = await renderSurfaces(
    <>
      <div className="canvas-world">Node</div>
      <div className="canvas-cover" />
      <Example />
      <Select>
        <SelectTrigger aria-label="Format">
          <SelectValue />
        </SelectTrigger>
        <SelectContent>
          <SelectItem value="film">Film</SelectItem>
        </SelectContent>
      </Select>
    </>,
  )
  const node = screen.getByText('Node').element()
  const { x, y } = node.getBoundingClientRect()
  // Asks the browser what a pointer would hit 4 pixels inside the node's corner, so both covers
  // and pointer-events count.
  const reached = () => document.elementFromPoint(x + 4, y + 4)
  expect(reached()).toBe(node)
  for (const [opener, role] of [[screen.getByLabelText('Format'), 'listbox'] as const, [screen.getByText('Open'), 'dialog'] as const]) {
    await opener.click()
    await expect.element(screen.getByRole(role)).toBeVisible()
    expect(document.body.style.pointerEvents).toBe('none')
    expect(reached()).not.toBe(node)
    const style = getComputedStyle(node)
    // Both properties pass from the body to its descendants by default. That the node still has
    // 'auto' and an empty value shows that neither reaches the canvas, where a change would
    // restyle every node.
    expect([style.pointerEvents, style.getPropertyValue('--removed-body-scroll-bar-size')]).toEqual(['auto', ''])
    await userEvent.keyboard('{Escape}')
    // Polled, since the surface may take a moment to go after the key.
    await expect.poll(reached).toBe(node)
  }
})

test('a full-window dialog covers the window and has no close button', async () => {
  const screen = await renderSurfaces(<Example surface={FullscreenDialogContent} />)
  await screen.getByText('Open').click()
  await expect.element(screen.getByRole('dialog')).toBeVisible()
  // The box is measured only after the opening animations have ended, as it could be smaller or
  // shifted halfway through.
  await Promise.all(
    slot('dialog-content')
      ?.getAnimations()
      .map((animation) => animation.finished) ?? [],
  )
  // If the dialog is not found, the empty rectangle gives four zeros, and the comparison with the
  // window's size fails plainly instead of throwing.
  const { x, y, width, height } = slot('dialog-content')?.getBoundingClientRect() ?? new DOMRect()
  expect([x, y, width, height]).toEqual([0, 0, window.innerWidth, window.innerHeight])
  await expect.element(screen.getByRole('button', { name: 'Close' })).not.toBeInTheDocument()
  // Escape must not close it either. That is left to the controls a caller puts inside.
  await userEvent.keyboard('{Escape}')
  await expect.element(screen.getByRole('dialog')).toHaveAttribute('data-state', 'open')
})

test('what opens later lies above, also when a dialog opens again', async () => {
  // The popover refuses to close on presses outside, so that it stays open beneath the dialog and
  // their layers can be compared. Its own data-slot tells it apart from other surfaces.
  const screen = await renderSurfaces(
    <>
      <Popover defaultOpen>
        <PopoverTrigger>Panel</PopoverTrigger>
        <PopoverContent aria-label="Panel" data-slot="page-panel" onInteractOutside={(event) => event.preventDefault()} />
      </Popover>
      <Example>
        <Select defaultValue="mp4">
          <SelectTrigger aria-label="Format">
            <SelectValue />
          </SelectTrigger>
          <SelectContent>
            <SelectItem value="mp4">MP4</SelectItem>
          </SelectContent>
        </Select>
      </Example>
    </>,
  )
  await screen.getByText('Open').click()
  // Kept to show that the second opening takes a new, higher layer and not the one from before.
  const first = zIndexOf('dialog-content')
  expect(first).toBeGreaterThan(zIndexOf('page-panel'))
  await userEvent.keyboard('{Escape}')
  await expect.element(screen.getByRole('dialog', { name: 'Export' })).not.toBeInTheDocument()
  await screen.getByText('Open').click()
  expect(zIndexOf('dialog-content')).toBeGreaterThan(first)
  await screen.getByRole('combobox').click()
  await expect.element(screen.getByRole('option', { name: 'MP4' })).toBeVisible()
  expect(zIndexOf('select-content')).toBeGreaterThan(zIndexOf('dialog-content'))
})

test('a panel in a bar that keeps its presses closes with the next press outside, also one on such a bar', async () => {
  // React stops the native event at its root container, so a bubbling listener on the document
  // would never hear a press on such a bar.
  const keep = (event: SyntheticEvent) => event.stopPropagation()
  const screen = await renderSurfaces(
    <>
      <div onPointerDown={keep}>
        <Popover>
          <PopoverTrigger>Sizes</PopoverTrigger>
          <PopoverContent aria-label="Sizes">Small, large</PopoverContent>
        </Popover>
      </div>
      <p onPointerDown={keep}>A guide</p>
    </>,
  )
  const panel = screen.getByRole('dialog', { name: 'Sizes' })
  await screen.getByText('Sizes').click()
  // React events rise through the component tree, so this press inside the panel passes the bar's
  // handler too. It must not count as one outside.
  await panel.click()
  await expect.element(panel).toHaveAttribute('data-state', 'open')
  await screen.getByText('A guide').click()
  await expect.element(panel).not.toBeInTheDocument()
})

test('a notice can be answered without closing the dialog below', async () => {
  const retry = vi.fn()
  const screen = await renderSurfaces(
    <>
      <Toaster />
      <Example />
    </>,
  )
  await screen.getByText('Open').click()
  appToast.error('Not saved', { action: { label: 'Retry', onClick: retry } })
  // The notice is no part of the dialog, so a click on it is a press outside. It must reach its
  // button and still leave the dialog open.
  await userEvent.click(page.getByText('Retry'))
  expect(retry).toHaveBeenCalledOnce()
  await expect.element(screen.getByRole('dialog')).toHaveAttribute('data-state', 'open')
})

test('a report with one answer takes the focus, and gives it back to where it was', async () => {
  function Export() {
    const [exported, setExported] = useState(false)
    return (
      <>
        <Button onClick={() => setExported(true)}>Export</Button>
        <AlertDialog open={exported} onOpenChange={setExported}>
          <AlertDialogContent>
            <AlertDialogTitle>Project exported</AlertDialogTitle>
            <AlertDialogDescription>With all its media</AlertDialogDescription>
            <AlertDialogAction>Got it</AlertDialogAction>
          </AlertDialogContent>
        </AlertDialog>
      </>
    )
  }
  const screen = await renderSurfaces(<Export />)
  await screen.getByRole('button', { name: 'Export' }).click()
  // There is no Cancel here, so the first enabled button takes the focus, and Enter answers the
  // report.
  await expect.element(screen.getByRole('button', { name: 'Got it' })).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  // The dialog was opened through state, without a trigger. The focus must go back to the button
  // that had it before.
  await expect.element(screen.getByRole('button', { name: 'Export' })).toHaveFocus()
})

test('a confirmation waits for its answer', async () => {
  const confirmed = vi.fn()
  const screen = await renderSurfaces(
    <AlertDialog>
      <AlertDialogTrigger asChild>
        <Button>Delete</Button>
      </AlertDialogTrigger>
      <AlertDialogContent>
        <AlertDialogTitle>Delete this project?</AlertDialogTitle>
        <AlertDialogDescription>You can restore it.</AlertDialogDescription>
        <AlertDialogCancel>Keep project</AlertDialogCancel>
        <AlertDialogAction onClick={confirmed}>Delete project</AlertDialogAction>
      </AlertDialogContent>
    </AlertDialog>,
  )
  await screen.getByRole('button', { name: 'Delete' }).click()
  // Cancel gets the focus although a second button stands beside it, so a hasty Enter keeps the
  // project.
  await expect.element(screen.getByRole('button', { name: 'Keep project' })).toHaveFocus()
  // This press must change nothing. The click that follows finds its button only if the dialog is
  // still open.
  await pressOutside()
  await screen.getByRole('button', { name: 'Delete project' }).click()
  expect(confirmed).toHaveBeenCalledOnce()
  await expect.element(screen.getByRole('alertdialog')).not.toBeInTheDocument()
})

test('the focus returns to where a dialog was opened, also from a second one that took its place', async () => {
  function Steps() {
    // Zero shows no dialog, 1 and 2 show that step. A dialog resets this only while its own step
    // is shown: after Next has set 2, a late close from step 1 finds 2 and leaves it, so the
    // second dialog stays.
    const [shown, setShown] = useState(0)
    return (
      <>
        <button type="button" onClick={() => setShown(1)}>
          Open
        </button>
        {[1, 2].map((step) => (
          <Dialog key={step} open={shown === step} onOpenChange={() => setShown((now) => (now === step ? 0 : now))}>
            <DialogContent>
              <DialogTitle>{`Step ${step}`}</DialogTitle>
              <DialogDescription>Of two</DialogDescription>
              <input autoFocus aria-label={`Name ${step}`} />
              <Button onClick={() => setShown(2)}>Next</Button>
            </DialogContent>
          </Dialog>
        ))}
      </>
    )
  }
  const screen = await renderSurfaces(<Steps />)
  await screen.getByText('Open').click()
  await screen.getByText('Next').click()
  await expect.element(screen.getByLabelText('Name 2')).toHaveFocus()
  await expect.element(screen.getByLabelText('Name 1')).not.toBeInTheDocument()
  await userEvent.keyboard('{Escape}')
  // The button that led to the second dialog went away with the first. The focus must therefore
  // return to the one on the page that began it all.
  await expect.element(screen.getByText('Open')).toHaveFocus()
})

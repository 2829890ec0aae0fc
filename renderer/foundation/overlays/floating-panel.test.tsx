/*
 * Checks in a real browser when a FloatingPanel opens, closes and moves the focus, for panels
 * opened by click, by hover and as a preview. renderPanel draws a trigger, a panel with a text
 * field and a select, and hands back locators, among them a button elsewhere to which the pointer
 * can escape. Timers are faked, so waiting means advancing the clock by hand through later or
 * isClosed.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type Locator, userEvent } from 'vitest/browser'
import { Input, Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../controls'
import { FloatingPanel, FloatingPanelContent, type FloatingPanelProps, FloatingPanelTrigger } from '.'
import { renderSurfaces } from './test-surfaces'

// Just the two timeout functions are faked; animation frames and the other clocks stay real, so
// the browser goes on drawing.
beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] }))
afterEach(() => void vi.useRealTimers())

/** Longer than any surface waits before it opens or closes. */
const later = () => vi.advanceTimersByTimeAsync(1000)

/** Time passes until then, since the browser may tell of the pointer a moment later. */
const isClosed = (panel: Locator) => vi.waitFor(() => expect(panel.query()).toBeNull())

async function renderPanel(props: FloatingPanelProps) {
  const screen = await renderSurfaces(
    <FloatingPanel {...props}>
      <FloatingPanelTrigger>Settings</FloatingPanelTrigger>
      <FloatingPanelContent aria-label="Settings">
        <Input aria-label="Name" />
        <Select defaultValue="1K">
          <SelectTrigger aria-label="Size">
            <SelectValue />
          </SelectTrigger>
          <SelectContent>
            <SelectItem value="1K">1K</SelectItem>
            <SelectItem value="2K">2K</SelectItem>
          </SelectContent>
        </Select>
      </FloatingPanelContent>
    </FloatingPanel>,
  )
  return {
    screen,
    trigger: screen.getByRole('button', { name: 'Settings' }),
    panel: screen.getByRole('dialog', { name: 'Settings' }),
    elsewhere: screen.getByRole('button', { name: 'Elsewhere' }),
  }
}

test('a hover panel opens under the resting pointer, reaches into its lists, and leaves the focus alone', async () => {
  const { screen, trigger, panel, elsewhere } = await renderPanel({ openOn: 'hover' })
  await trigger.hover()
  await later()
  await expect.element(panel).toBeVisible()
  // A panel opened by hover must not pull the focus inside, so it is still on the body.
  expect(document.activeElement).toBe(document.body)
  await panel.getByRole('combobox').click()
  // The pointer rests on an option for a full second. Had the list counted as outside the panel,
  // both could have closed and the next click would find nothing.
  await screen.getByRole('option', { name: '2K' }).hover()
  await later()
  await screen.getByRole('option', { name: '2K' }).click()
  await expect.element(panel.getByRole('combobox')).toHaveTextContent('2K')
  await expect.element(screen.getByRole('listbox')).not.toBeInTheDocument()
  await panel.getByRole('textbox').click()
  await elsewhere.hover()
  // Imitates a window that comes back and gives the focus to the field again. The pointer is
  // already elsewhere, so this must not keep the panel open.
  panel
    .getByRole('textbox')
    .element()
    .dispatchEvent(new FocusEvent('focusin', { bubbles: true }))
  await isClosed(panel)
  await expect.element(trigger).not.toHaveFocus()
})

test('a hover panel closes although the pointer was gone before it was drawn', async () => {
  // trigger is declared further down, which works because leave first runs on the hover, after
  // renderPanel has returned.
  const leave = () => trigger.element().dispatchEvent(new PointerEvent('pointerleave', { pointerType: 'mouse' }))
  // The pointer leaves from within the callback that reports the opening, so before React has
  // drawn the panel.
  const onOpenChange = vi.fn((open: boolean) => {
    if (open) leave()
  })
  const { trigger } = await renderPanel({ openOn: 'hover', onOpenChange })
  await trigger.hover()
  // vi.waitFor moves the faked clock forward between its tries, so the closing delay passes here
  // without a call to later.
  await vi.waitFor(() => expect(onOpenChange.mock.calls).toEqual([[true], [false]]))
})

test('a hover panel closes when the list goes on which the pointer was', async () => {
  const onOpenChange = vi.fn()
  const { screen, trigger, panel } = await renderPanel({ openOn: 'hover', onOpenChange })
  await trigger.hover()
  await later()
  await expect.element(panel).toBeVisible()
  // Measured before the list opens, to be compared with the place of the option.
  const { bottom } = panel.element().getBoundingClientRect()
  await panel.getByRole('combobox').click()
  const option = screen.getByRole('option', { name: '2K' })
  await option.hover()
  const { top, height } = option.element().getBoundingClientRect()
  // The click lands on the middle of the option, which has to lie below the panel. With a bottom
  // of 200, a top of 210 and a height of 20 the pointer is at 220, so once the list has gone it
  // rests on neither surface. An option lying over the panel would prove nothing.
  expect(top + height / 2).toBeGreaterThan(bottom)
  await option.click()
  await vi.waitFor(() => expect(onOpenChange).toHaveBeenLastCalledWith(false))
})

test('a mouse click decides nothing on a hover panel, the keyboard toggles it', async () => {
  const { trigger, panel, elsewhere } = await renderPanel({ openOn: 'hover' })
  // A click first moves the pointer onto the trigger, so it is the hover that opens the panel.
  await trigger.click()
  await later()
  await expect.element(panel).toBeVisible()
  await trigger.click()
  await later()
  // The state is checked and not just the presence, since a panel that is fading out can still be
  // in the page.
  await expect.element(panel).toHaveAttribute('data-state', 'open')
  await elsewhere.hover()
  await isClosed(panel)
  ;(trigger.element() as HTMLElement).focus()
  // Opened by keyboard, the same panel does take the focus, and gives it back to the trigger after
  // Escape.
  await userEvent.keyboard('{Enter}')
  await expect.element(panel.getByRole('textbox')).toHaveFocus()
  await userEvent.keyboard('{Escape}')
  await expect.element(panel).not.toBeInTheDocument()
  await expect.element(trigger).toHaveFocus()
})

test('a preview stays while something inside has the focus, and a click closes it', async () => {
  const { trigger, panel, elsewhere } = await renderPanel({ openOn: 'hover-preview' })
  await trigger.hover()
  await later()
  await panel.getByRole('textbox').click()
  // The field still has the focus, which holds a preview open for longer than the closing delay.
  // In the 'hover' mode the same step closes the panel.
  await elsewhere.hover()
  await later()
  await expect.element(panel).toHaveAttribute('data-state', 'open')
  await trigger.click()
  await expect.element(panel).not.toBeInTheDocument()
})

test('a press on its own trigger closes a panel once, and Escape inside it, too', async () => {
  const told = vi.fn()
  const { trigger, panel } = await renderPanel({ onOpenChange: told })
  await trigger.click()
  await expect.element(panel).toBeVisible()
  await trigger.click()
  await expect.element(panel).not.toBeInTheDocument()
  await trigger.click()
  await expect.element(panel.getByRole('textbox')).toHaveFocus()
  await userEvent.keyboard('{Escape}')
  await expect.element(panel).not.toBeInTheDocument()
  // The whole list is compared, so a change reported twice, or a press that closes and opens
  // again, fails here. The two clicks give true and false, the third click true, and Escape the
  // last false.
  expect(told.mock.calls).toEqual([[true], [false], [true], [false]])
})

test('a panel stays open when its caller keeps Escape', async () => {
  const told = vi.fn()
  // Passed to both handlers because Escape can close a panel in two ways: through the popover, and
  // through the key handler on the content.
  const keep = (event: { preventDefault: () => void }) => event.preventDefault()
  const screen = await renderSurfaces(
    <FloatingPanel defaultOpen onOpenChange={told}>
      <FloatingPanelTrigger>Settings</FloatingPanelTrigger>
      <FloatingPanelContent aria-label="Settings" onEscapeKeyDown={keep} onKeyDownCapture={keep}>
        <Input aria-label="Name" />
      </FloatingPanelContent>
    </FloatingPanel>,
  )
  await screen.getByRole('textbox', { name: 'Name' }).click()
  await userEvent.keyboard('{Escape}')
  // Starting with defaultOpen reports nothing either, so the callback must be untouched.
  expect(told).not.toHaveBeenCalled()
})

test('a disabled panel stays closed whatever its state says', async () => {
  const told = vi.fn()
  // open is true and disabled as well, so the panel has to be missing both before and after the
  // click, and the click must not ask for a change.
  const { trigger, panel } = await renderPanel({ disabled: true, open: true, onOpenChange: told })
  await trigger.click()
  await expect.element(panel).not.toBeInTheDocument()
  expect(told).not.toHaveBeenCalled()
})
